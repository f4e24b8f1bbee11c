// "reolink probe": shows which camera is at an address and what it sends. It changes nothing on the
// camera.

#include "base/text.h"
#include "base/thread.h"
#include "base/time_text.h"
#include "base/utf8.h"
#include "base/wait.h"
#include "internal/drivers/reolink/command.h"
#include "internal/drivers/reolink/diagnose.h"
#include "internal/drivers/reolink/protocol/device.h"
#include "internal/drivers/reolink/protocol/events.h"
#include "internal/drivers/reolink/protocol/live.h"
#include "internal/drivers/reolink/source.h"
#include "internal/drivers/reolink/udp/transport.h"
#include "media/fmp4/access_unit.h"
#include "media/transcode/video.h"
#include "platform/files/files.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
using driver::Call;
using setup::State;

constexpr Duration watchTime = 5s;        // for each stream
constexpr Duration alarmsHeadStart = 3s;  // shows whether starting the video ends the alarms
constexpr Duration sharperStartTimeout = 40s;
constexpr std::chrono::seconds sharperTime = 10s;

// The parsed options.
struct request {
    std::string address;
    bool udp = false;
    bool password = false;
    Duration timeout = 20s;
    bool video = false;
    bool trace = false;
    Duration alarms{};
    std::string sharper;
    bool settings = false;
    bool webhook = false;
};

std::vector<Option> optionsOf(request& to) {
    return {
        {"addr", &to.address, "the camera's IP address"},
        {"udp", &to.udp,
         "a battery camera (Argus and the like): Reolink's UDP protocol, asked for the UID on the "
         "camera's label"},
        {"password", &to.password, "also try a password, asked for"},
        {"timeout", &to.timeout, "how long to wait for the camera"},
        {"video", &to.video,
         "also watch each stream for 5 seconds and take a picture, to see what the camera sends "
         "(needs the camera's password, or none on a new camera)"},
        {"trace", &to.trace,
         "with -video, print each video message's command, number, sizes and first bytes"},
        {"alarms", &to.alarms,
         "also listen this long for the camera's motion alarms, keeping it awake; with -video, "
         "while the video is watched"},
        {"sharper", &to.sharper,
         "with -video, also run a 10-second live view the way Home gets one, the big stream made "
         "into H.264 by ffmpeg, and write it to this file"},
        {"settings", &to.settings,
         "also print the camera's video settings and the choices it offers, read-only (needs the "
         "camera's password)"},
        {"webhook", &to.webhook,
         "also say whether the camera can call the helper when it wakes for motion (HaCfg), and "
         "where it calls now (needs the camera's password)"},
    };
}

std::string_view stateText(State state) {
    switch (state) {
        case State::New: return "new or reset: admin has no password";
        case State::Password: return "the password worked";
        case State::Locked: return "has a password (not the one tried)";
        case State::Account:
            return "has a password (not the one tried), or signs in through a Reolink account only";
        case State::NoLogin: return "has no login that this program knows";
    }
    return "";
}

// Leaves out the path and the user, because either may be a secret.
std::string destinationOf(std::string_view url) {
    if (url.empty()) return "nowhere";
    const auto mark = url.find("://");
    auto host = mark == std::string_view::npos ? "" : url.substr(mark + 3);
    host = host.substr(0, host.find_first_of("/?#"));
    if (const auto at = host.rfind('@'); at != std::string_view::npos) host.remove_prefix(at + 1);
    if (host.empty()) return "an address that isn't a web one";
    return OneLine(Format("{}://{}", url.substr(0, mark), host));
}

std::string alarmText(Duration since, const protocol::Event& event) {
    using tenths = std::chrono::duration<int64_t, std::deci>;
    return Format("alarm at {}: {{Motion:{} Still:{} Doorbell:{} Awake:{} Asleep:{}}}",
                  DurationText(std::chrono::round<tenths>(since)), event.Motion, event.Still,
                  event.Doorbell, event.Awake, event.Asleep);
}

// The stream's thread fills it. Read it only after that thread has ended.
class capture {
public:
    explicit capture(Logger::Sink write) : write(std::move(write)) {}

    void Add(const rtp::Packet& packet) {
        if (packets++ == 0) firstTime = packet.Timestamp;
        lastTime = packet.Timestamp;
        octets += packet.Payload.size();
        if (packet.Marker) pictures++;
        const auto picture = depacketizer.Push(packet);
        if (!picture) return;
        for (const auto& unit : picture->NALs) {
            write({"\0\0\0\1", 4});
            write(AsText(unit));
        }
    }

    std::string Summary() const {
        return Format("{} pictures, {} packets, {} kbit/s, {:.1f}s of video in {}s", pictures,
                      packets, octets * 8 / static_cast<uint64_t>(sharperTime.count()) / 1000,
                      static_cast<double>(lastTime - firstTime) / rtp::VideoClockRate,
                      sharperTime.count());
    }

private:
    const Logger::Sink write;
    fmp4::Depacketizer depacketizer;
    uint64_t packets = 0, pictures = 0, octets = 0;
    uint32_t firstTime = 0, lastTime = 0;
};

// One run of the command.
struct probe {
    Result<void> run() {
        TRY(const auto state, identify());
        const bool open = state == State::New || state == State::Password;
        if (state == State::New) password.clear();

        if (asked.webhook) {
            if (!open) return Error("-webhook needs the camera's password");
            TRY(showWebhook());
        }
        if (asked.settings) {
            if (!open) return Error("-settings needs the camera's password");
            showEncoding();
        }
        if (!asked.video && asked.alarms <= 0s) return {};
        if (!open) return Error("-video and -alarms need the camera's password");
        return asked.alarms > 0s ? listenAndWatch() : watch();
    }

    // Alarms, traces and ffmpeg's failures come from their own threads.
    void say(const std::string& line) {
        const MutexLock lock(printing);
        call.Say(line);
    }

    Result<State> identify() {
        const Scope limited(context, asked.timeout);
        setup::Passwords tried{""};
        if (!password.empty()) tried.push_back(password);
        TRY(const auto found, setup::Probe(limited, target, tried, routes.Network));
        say(Format("Reolink at {}: {}", found.Addr.Text(), stateText(found.State)));
        say(Format("name {}, model {}, serial {}, firmware {}", Quote(found.Name),
                   Quote(found.Model), Quote(found.Serial), Quote(found.Firmware)));
        return found.State;
    }

    Result<void> showWebhook() {
        const Scope limited(context, asked.timeout);
        return WithCamera(limited, dial, [&](const Context&, auto& conn) -> Result<void> {
            const auto hook = protocol::ReadWebhook(limited, conn);
            if (!hook && !Is(hook.error(), protocol::ErrNoWebhook)) return hook.error();
            say(hook ? Format("webhook: supported, on {}, calls {}", hook->Enable,
                              destinationOf(hook->URL))
                     : Format("webhook: not supported ({})", hook.error()));
            return {};
        });
    }

    void showEncoding() {
        const Scope limited(context, asked.timeout);
        protocol::Encoding video;
        const auto read =
            WithCamera(limited, dial, [&](const Context&, auto& conn) -> Result<void> {
                TRY(video, protocol::ReadEncoding(limited, conn));
                return {};
            });
        if (!read) video.Choices = read.error();
        say(Format("video settings:\n{}\nvideo choices:\n{}", video.Current,
                   video.Choices.value_or("")));
        if (!video.Choices) say(Format("settings error: {}", video.Choices.error()));
    }

    Result<void> listenAndWatch() {
        Result<void> listened;
        Thread listener("reolink alarms", [&] { listened = listen(); });
        Result<void> watched;
        if (asked.video) watched = Sleep(context, alarmsHeadStart);
        if (asked.video && watched) watched = watch();
        listener.Join();
        say(listened ? "alarms: done" : Format("alarms: done ({})", listened.error()));
        return watched;
    }

    Result<void> listen() {
        const auto start = context.Time().Now().Mono;
        const Scope limited(context, asked.alarms + asked.timeout);
        TRY(const auto conn, dial(limited));
        const Scope listening(limited, asked.alarms);
        // Silence can't fail here, because our own timeout always comes first.
        const auto why =
            protocol::Alarms(listening, *conn, 2 * asked.alarms, [&](const protocol::Event& event) {
                say(alarmText(context.Time().Now().Mono - start, event));
            });
        if (listening.Ended() && !limited.Ended()) return {};
        return why;
    }

    Result<void> watch() {
        Logf trace;
        if (asked.trace) trace = [this](const std::string& line) { say("  " + line); };
        for (const auto stream : {protocol::SubStream, protocol::MainStream}) {
            const Scope limited(context, asked.timeout + 2 * watchTime);
            TRY(const auto found, Watch(limited, dial, stream, watchTime, trace));
            say(found);
        }
        if (asked.sharper.empty()) return {};
        return probeSharper(context, dial, asked.sharper,
                            [this](const std::string& line) { say(line); });
    }

    const Call& call;
    const Routes& routes;
    const request& asked;
    const setup::Target target;
    std::string password;
    const Context& context = call.Ctx;
    const Dialer dial = [this](const Context& within) -> Result<protocol::ConnPtr> {
        TRY(auto in, setup::SignIn(within, target, {password}, routes.Network));
        return std::move(in.Conn);
    };
    Mutex printing = {};
};

Result<std::string> askForUID(const Call& call) {
    const auto line = call.Console.ReadLine(call.Ctx, "Camera UID (on its label): ");
    if (!line && !Is(line.error(), ErrEnd)) return line.error();
    std::string uid(Trim(line.value_or("")));
    TRY(udp::CheckUID(uid));
    return uid;
}

}  // namespace

Result<void> probeSharper(const Context& context, const Dialer& dial, const std::string& file,
                          const Logf& say) {
    if (!transcode::Available()) return Error("-sharper needs ffmpeg");
    // Readable for all (minus the umask), so that a user who ran it with sudo can open the file.
    constexpr int forAll = 0666;
    TRY(const auto output, files::OpenLog(file, 0, forAll));
    capture captured(ToDescriptor(output.Number()));

    const Logf logf = [&](const std::string& line) { say("reolink probe: " + line); };
    Sessions sessions(context, dial);
    Battery battery(logf);
    Source source(context, {}, sessions, battery, logf);
    const hapcam::Sink sink{.Video = [&](const rtp::Packet& packet) { captured.Add(packet); },
                            .Width = 1920,
                            .Height = 1080,
                            .Kbps = 2000};
    TRY(const auto stream, source.Live(Scope(context, sharperStartTimeout), sink));
    std::ignore = Sleep(stream->Done(), sharperTime);
    stream->Close();

    say("sharper: {}; written to {}", captured.Summary(), file);
    return {};
}

Result<void> runProbe(const Call& call, const Routes& routes) {
    request asked;
    TRY(parseOnlyOptions(call, optionsOf(asked)));
    const auto address = net::Address::Parse(asked.address);
    if (!address || !(address->IsPrivate() || address->IsLinkLocal())) {
        return Error("-addr is the camera's address on the home network");
    }
    setup::Target target{.Addr = *address};
    if (asked.udp) {
        TRY(target.UID, askForUID(call));
    }
    std::string password;
    if (asked.password) {
        TRY(password, call.Console.ReadPassword(call.Ctx, "Camera password to try: "));
    }
    return probe{call, routes, asked, target, password}.run();
}

}  // namespace tarnwel::reolink
