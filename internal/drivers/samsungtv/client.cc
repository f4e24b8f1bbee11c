#include "internal/drivers/samsungtv/client.h"

#include <utility>

#include "base/base64.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "platform/json/record.h"
#include "platform/net/host_port.h"
#include "platform/net/neighbors.h"
#include "platform/net/tcp.h"
#include "platform/tls/connection.h"
#include "platform/websocket/client.h"

namespace tarnwel::samsungtv {
namespace {

using namespace std::chrono_literals;
using json::Value;

constexpr std::string_view webPort = "8001";
constexpr std::string_view channelPort = "8002";
// The TV shows it in its question to the owner.
constexpr std::string_view clientName = "Tarnwel Helper";
constexpr Duration promptTimeout = 30s;
constexpr Duration pressTimeout = 10s;  // with a token; a phone waits no longer
constexpr Duration keepTime = 30s;      // for a connection, after the last key
constexpr Duration maxSilence = 3s;     // then the TV has vanished, and keys would be lost
constexpr Duration releaseTimeout = 1s;
constexpr Duration webTimeout = 3s;
constexpr size_t maxStatusSize = 64 << 10;

constexpr ErrorKind errCertificateChanged{
    "the TV's certificate changed; add the TV again to accept the new one"};

struct deviceStatus {
    // Missing in older TVs, which answer only while they are on. Some newer ones that are off tell
    // an empty one.
    std::optional<std::string> powerState;
    std::string frameSupport;
    std::string wifiMac;
};

struct status {
    deviceStatus device;
};

void Describe(json::Fields& fields, deviceStatus& told) {
    fields("PowerState", told.powerState);
    fields("FrameTVSupport", told.frameSupport);
    fields("wifiMac", told.wifiMac);
}
void Describe(json::Fields& fields, status& told) { fields("device", told.device); }

// The address contains the token, so it must not appear in an error.
std::string channelAddress(std::string_view hostPort, const std::string& token) {
    const auto address = Format("wss://{}/api/v2/channels/samsung.remote.control?name={}", hostPort,
                                http::EscapeQuery(EncodeBase64(AsBytes(clientName))));
    return token.empty() ? address : address + "&token=" + http::EscapeQuery(token);
}

// Some TVs send their token as a text, others as a number.
std::string tokenIn(const Value& data) {
    const auto& token = data["token"];
    return token.Is() == json::Kind::Number ? token.Digits() : token.Text();
}

// Returns the token from the TV, which may be empty.
Result<std::string> awaitAcceptance(const Context& context, ws::Conn& channel) {
    for (;;) {
        const auto message = context.Ended() ? context.Cause() : channel.Read(context);
        if (!message) return Wrap("samsungtv: the TV didn't answer", message.error());
        if (message->Opcode != ws::Opcode::Text) continue;

        const auto said = json::Parse(message->Payload).value_or(Value());
        const auto& event = said["event"].Text();
        if (event == "ms.channel.connect") return tokenIn(said["data"]);
        if (event == "ms.channel.unauthorized" || event == "ms.channel.timeOut") {
            return ErrNotAllowed;
        }
    }
}

}  // namespace

// An accepted connection. It ends when the TV closes it, or some time after the last key.
class Remote::channel {
public:
    channel(const Context& context, std::unique_ptr<ws::Conn> accepted)
        : conn(std::move(accepted)),
          use(context.Detached(), keepTime),
          reader("samsungtv read", [this] {
              while (conn->Read(use)) {
              }
              conn->Close();
          }) {}
    ~channel() { conn->Close(); }

    // A key that is never released makes the TV deaf to its own remote. A TV that goes off while
    // its key is held may close the connection before the release.
    Result<void> Press(const Context& context, std::string_view key, Duration holding) {
        if (holding == Duration::zero()) return send(context, "Click", key);
        TRY(send(context, "Press", key));
        const auto held = Sleep(context, holding);
        (void)send(Scope(context.Detached(), releaseTimeout), "Release", key);
        return held;
    }

private:
    Result<void> send(const Context& context, std::string_view command, std::string_view key) {
        const auto params = Value::Object({{"Cmd", command},
                                           {"DataOfCmd", key},
                                           {"Option", "false"},
                                           {"TypeOfRemote", "SendRemoteKey"}});
        const auto message = Value::Object({{"method", "ms.remote.control"}, {"params", params}});
        const auto sent = conn->WriteText(context, json::Encode(message));
        if (!sent) return Wrap(Format("samsungtv: sending {}", key), sent.error());
        use.SetLimit(keepTime);
        return {};
    }

    const std::unique_ptr<ws::Conn> conn;
    Scope use;
    Thread reader;
};

Remote::Remote(driver::SavedAccess<Access> known)
    : access(std::move(known)), pin(access->Fingerprint, errCertificateChanged) {}

Remote::~Remote() = default;

Result<void> Remote::Press(const Context& context, std::string_view key, Duration holding) {
    TRY(const auto mine, turns.Take(Scope(context, pressTimeout)));
    const Scope limited(context, access->Token.empty() ? promptTimeout : pressTimeout);
    if (kept && kept->Press(limited, key, holding)) return {};
    kept.reset();
    TRY(kept, open(limited));
    return kept->Press(limited, key, holding);
}

Result<Access> Remote::Knock(const Context& context) {
    TRY(const auto mine, turns.Take(Scope(context, pressTimeout)));
    TRY(kept, open(Scope(context, promptTimeout)));
    return *access;
}

void Remote::HangUp(const Context& context) {
    const auto mine = turns.Take(context.Detached());
    kept.reset();
}

Result<std::unique_ptr<Remote::channel>> Remote::open(const Context& context) {
    if (access.Renew()) pin.Replace(access->Fingerprint);
    TRY(auto conn, dial(context));
    const auto issued = awaitAcceptance(context, *conn);
    if (!issued) {
        conn->Close();
        return issued.error();
    }
    if (!issued->empty() && *issued != access->Token) {
        access.Learn([&](Access& known) { known.Token = *issued; });
    }
    if (pin.Learn()) {
        access.Learn([&](Access& known) { known.Fingerprint = pin.Fingerprint(); });
    }
    driver::tv::LearnMAC(access);
    return std::make_unique<channel>(context, std::move(conn));
}

Result<std::unique_ptr<ws::Conn>> Remote::dial(const Context& context) {
    constexpr std::string_view unreachable = "samsungtv: can't reach the TV";
    const auto hostPort = net::JoinHostPort(Trim(access->IP), channelPort);
    auto stream = net::ConnectHostPort(context, hostPort);
    if (!stream) return Wrap(unreachable, stream.error());
    net::LimitSilence(**stream, maxSilence);
    auto secure = tls::Connect(context, *std::move(stream), {.Trust = pin.Trust()});
    if (!secure) return Wrap(unreachable, secure.error());

    auto opened = ws::Client(context, *std::move(secure), channelAddress(hostPort, access->Token));
    if (!opened) return Wrap("samsungtv: the TV's remote channel didn't open", opened.error());
    return opened;
}

http::ClientOptions WebOptions() { return {.Limit = webTimeout}; }

Result<Status> ReadStatus(const Context& context, http::Client& web, std::string_view host) {
    TRY(const auto answer,
        web.Do(context, {.Url = Format("http://{}/api/v2/", net::JoinHostPort(host, webPort)),
                         .MaxBodySize = maxStatusSize}));
    if (answer.Status != 200) return Error("samsungtv: power state: " + answer.StatusText());
    TRY(const auto told, json::Decode<status>(answer.Body, {.FirstOnly = true}));
    return Status{.On = told.device.powerState.value_or("on") == "on",
                  .IsFrame = told.device.frameSupport == "true",
                  .MAC = net::MAC(told.device.wifiMac)};
}

}  // namespace tarnwel::samsungtv
