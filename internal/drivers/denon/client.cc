#include "internal/drivers/denon/client.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/line_reader.h"
#include "base/text.h"
#include "base/utf8.h"
#include "base/wait.h"
#include "internal/driver/kit/host.h"
#include "platform/net/neighbors.h"
#include "platform/net/tcp.h"
#include "platform/xml/xml.h"

namespace tarnwel::denon {
namespace {

using namespace std::chrono_literals;

constexpr uint16_t controlPort = 23;
constexpr Duration connectTimeout = 5s;
constexpr Duration writeTimeout = 3s;
constexpr Duration webTimeout = 5s;
// Models since 2016 forbid everything at port 80, and serve at 8080.
constexpr std::string_view newWebPort = ":8080";
constexpr int forbidden = 403;
constexpr Duration commandGap = 60ms;   // a receiver loses commands that come faster
constexpr Duration startTime = 1200ms;  // and all in the second after it was turned on
// A connection may die unnoticed, such as in a power cut. The next command then breaks it.
constexpr Duration lossTime = 5s;
constexpr size_t maxLineLength = 64 << 10;
constexpr size_t maxDocumentSize = 1 << 20;

constexpr std::string_view questions[] = {"GetAllZonePowerStatus", "GetAllZoneSource",
                                          "GetAllZoneVolume", "GetAllZoneMuteStatus"};

std::string statusQuestions() {
    std::string list;
    for (const auto question : questions) list += Format(R"(<cmd id="1">{}</cmd>)", question);
    return Format(R"(<?xml version="1.0" encoding="utf-8"?><tx>{}</tx>)", list);
}

constexpr double volumeAtZeroDecibels = 80;
constexpr int longScale = 100;  // see Dialect::MaxVolume
constexpr std::string_view marantzCode = "1";

int volumeOf(double step) { return static_cast<int>(std::clamp<double>(step, 0, longScale)); }

// A receiver with the volume at its minimum reports "--".
int volumeOf(std::string_view decibels) {
    decibels = Trim(decibels);
    if (decibels.starts_with('+')) decibels.remove_prefix(1);
    const auto level = ParseReal(decibels);
    return level ? volumeOf(*level + volumeAtZeroDecibels) : 0;
}

// Models with another scale have 0 dB at another step. So the displayed step counts, unless the
// receiver displays decibels.
int volumeOf(const xml::Element& told) {
    const bool isStep = SameIgnoringCase(Trim(told.TextOf("disptype")), "ABSOLUTE");
    const auto displayed = ParseReal(Trim(told.TextOf("dispvalue")));
    return isStep && displayed ? volumeOf(*displayed) : volumeOf(told.TextOf("volume"));
}

// Documents may name the network input after what it plays.
std::string inputOf(std::string_view source) {
    return source == "Internet Radio" ? "NET" : std::string(source);
}

State stateOf(std::string_view power, std::string_view source, int volume, std::string_view mute) {
    return {
        .Power = SameIgnoringCase(power, "on"),
        .Input = inputOf(Trim(source)),
        .Volume = volume,
        .Mute = SameIgnoringCase(mute, "on"),
    };
}

// Receivers separate the digits with colons, dashes, blanks or nothing; never with dots.
std::string macOf(std::string text) {
    std::erase(text, ' ');
    return text.find('.') == std::string::npos ? net::MAC(text) : "";
}

// Some receivers put an asterisk before the name.
std::string modelOf(std::string_view told) {
    const auto name = OneLine(told);
    return name.substr(name.starts_with('*') ? 1 : 0);
}

// The first such text at any depth: models differ in how deep they have it.
std::string textAnywhere(const xml::Element& in, std::string_view path) {
    auto text = in.TextOf(path);
    for (const auto& child : in.Children) {
        if (text.empty()) text = textAnywhere(child, path);
    }
    return text;
}

// The receiver wants "MV?" and "SISAT/CBL" unescaped.
std::string escapeBlanks(std::string_view command) {
    std::string escaped;
    for (const char c : command) escaped += c == ' ' ? std::string("%20") : std::string(1, c);
    return escaped;
}

}  // namespace

void Dialect::Learn(std::string_view line) {
    if (line.starts_with("ZM")) KnowsZone = true;
    // "ZM?" is asked before "PW?". So this is the first answer only if the other one got none.
    if (line.starts_with("PW")) KnowsZone = KnowsZone.value_or(false);

    const auto digits = line.starts_with("MV") ? line.substr(2) : "";
    const auto volume = ParseNumber<uint16_t>(digits);
    if (!volume) return;
    const bool isLong = digits.size() == 3 && *volume <= longScale;
    if (isLong && !digits.ends_with('5')) MaxVolume = longScale;  // 055 may also be five and a half
    if (!isLong && MaxVolume == longScale) MaxVolume = Dialect().MaxVolume;
}

std::string_view Dialect::PowerCommand(bool on) const {
    if (KnowsZone.value_or(true)) return on ? "ZMON" : "ZMOFF";
    return on ? "PWON" : "PWSTANDBY";
}

std::string Dialect::VolumeCommand(int64_t volume) const {
    return MaxVolume == longScale ? Format("MV{:03}", volume) : Format("MV{:02}", volume);
}

std::optional<State> ParseLine(std::string_view line, const Dialect& dialect) {
    const auto rest = line.substr(std::min<size_t>(line.size(), 2));
    if (rest.empty() || rest == "?") return std::nullopt;  // our own question
    // With several zones, "PWON" only says that some zone is on.
    if (line == "ZMON" || line == "ZMOFF" || line == "PWSTANDBY" ||
        (line == "PWON" && dialect.KnowsZone == false)) {
        return State{.Power = rest == "ON"};
    }
    if (line == "MUON" || line == "MUOFF") return State{.Mute = rest == "ON"};
    if (line.starts_with("SI")) return State{.Input = std::string(rest)};
    if (line.starts_with("MV") && (rest.size() == 2 || rest.size() == 3)) {
        const size_t digits = dialect.MaxVolume == longScale ? 3 : 2;
        const auto volume = ParseNumber<uint8_t>(rest.substr(0, digits));
        if (volume) return State{.Volume = *volume};
    }
    return std::nullopt;
}

Result<State> ParseAnswers(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: status", root.error());
    const auto mainZone = root->All("cmd/zone1");  // one of each answer, in the questions' order
    if (mainZone.size() != std::size(questions)) return Error("denon: status is incomplete");
    return stateOf(mainZone[0]->Text, mainZone[1]->TextOf("source"), volumeOf(*mainZone[2]),
                   mainZone[3]->Text);
}

Result<State> ParseStatus(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: status", root.error());

    auto power = root->TextOf("ZonePower/value");
    if (power.empty()) power = root->TextOf("Power/value");
    if (power.empty()) return Error("denon: status has no power");
    return stateOf(power, root->TextOf("InputFuncSelect/value"),
                   volumeOf(root->TextOf("MasterVolume/value")), root->TextOf("Mute/value"));
}

Result<DeviceInfo> ParseDeviceInfo(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: device info", root.error());
    return DeviceInfo{
        .Brand = Trim(root->TextOf("BrandCode")) == marantzCode ? "Marantz" : "Denon",
        .Model = modelOf(root->TextOf("ModelName")),
        .MAC = macOf(root->TextOf("MacAddress")),
        .Zones = ParseNumber<uint8_t>(Trim(root->TextOf("DeviceZones"))).value_or(0),
        .MaxVolume = ParseNumber<uint8_t>(Trim(textAnywhere(*root, "Volume/MaxValue"))).value_or(0),
    };
}

// No connection is kept: if one dies, the HTTP client repeats the request, and "MVUP" must not be
// sent twice.
http::ClientOptions Client::WebOptions() {
    return {.Limit = webTimeout, .Redirects = 0, .KeepIdle = 0s};
}

Client::Client(std::string host, std::unique_ptr<http::Client> web)
    : host(std::move(host)), web(std::move(web)) {}

Result<Client::Connection> Client::Connect(const Context& context) {
    TRY(auto opened, net::ConnectTcp(Scope(context, connectTimeout), host, controlPort));
    return Connection(std::move(opened));
}

Result<void> Client::Ask(const Context& context, const Connection& connection,
                         std::string_view question) {
    TRY(const auto mine, sending.Take(context));
    return pass(context, connection, question);
}

std::optional<State> Client::Understand(const Context& context, std::string_view line) {
    const MutexLock lock(mutex);
    dialect.Learn(line);
    if (line == "PWSTANDBY") asleep = true;
    if (line == "PWON" && std::exchange(asleep, false)) {
        readyAt = std::max(readyAt, context.Time().Now().Mono + startTime);
    }
    return ParseLine(line, dialect);
}

void Client::Heard(const Connection& connection) {
    const MutexLock lock(mutex);
    control = connection;
    unheard.clear();
}

void Client::Drop(const Connection& connection) {
    connection->Close();  // first, since it ends a write that holds the lock
    const MutexLock lock(mutex);
    if (control == connection) control.reset();
}

Result<void> Client::Repeat(const Context& context) {
    TRY(const auto mine, sending.Take(context));
    return repeat(context);
}

Result<void> Client::repeat(const Context& context) {
    MutexLock lock(mutex);
    if (context.Time().Now().Mono >= repeatUntil) unheard.clear();
    const auto lost = std::exchange(unheard, {});
    lock.Unlock();
    for (const auto& command : lost) TRY(pass(context, nullptr, command));
    return {};
}

Result<void> Client::Send(const Context& context, std::string_view command) {
    TRY(const auto mine, sending.Take(context));
    MutexLock lock(mutex);
    // Setting a value may be repeated until a newer command sets the same; "MVUP" may not.
    const auto isOutdated = [thing = command.substr(0, 2)](const std::string& earlier) {
        return earlier.starts_with(thing);
    };
    if (ParseLine(command, dialect)) std::erase_if(unheard, isOutdated);
    const auto open = control;
    lock.Unlock();
    if (open) {
        auto sent = pass(context, open, command);
        if (sent || context.Ended()) return sent;
        Drop(open);
    }
    TRY(repeat(context));
    return pass(context, nullptr, command);
}

Result<void> Client::pass(const Context& context, const Connection& to, std::string_view line) {
    TRY(awaitReady(context));
    MutexLock lock(mutex);
    if (to) {
        // Detached, so that a caller who gives up doesn't break the shared connection.
        TRY(to->Write(Scope(context.Detached(), writeTimeout), AsBytes(Format("{}\r", line))));
        if (ParseLine(line, dialect)) {
            unheard.emplace_back(line);
            repeatUntil = context.Time().Now().Mono + lossTime;
        }
    } else {
        lock.Unlock();
        TRY(ask(context, "/goform/formiPhoneAppDirect.xml?" + escapeBlanks(line)));
        lock.Lock();
    }
    const bool starts = line == "ZMON" || line == "PWON";
    const auto rest = starts ? startTime : to ? commandGap : 0s;
    readyAt = std::max(readyAt, context.Time().Now().Mono + rest);
    return {};
}

Result<void> Client::awaitReady(const Context& context) {
    for (;;) {
        MutexLock lock(mutex);
        const auto pause = readyAt - context.Time().Now().Mono;
        lock.Unlock();
        if (pause <= 0s) return {};
        TRY(Sleep(context, pause));
    }
}

Result<State> Client::Status(const Context& context) {
    if (!isNew) {
        const auto document = ask(context, "/goform/formMainZone_MainZoneXmlStatus.xml");
        if (document) return ParseStatus(*document);
        if (!isNew) return document.error();
    }
    TRY(const auto document, ask(context, "/goform/AppCommand.xml", statusQuestions()));
    return ParseAnswers(document);
}

Result<DeviceInfo> Client::Probe(const Context& context) {
    TRY(const auto document, ask(context, "/goform/Deviceinfo.xml"));
    TRY(auto info, ParseDeviceInfo(document));
    const MutexLock lock(mutex);
    if (info.Zones > 0) dialect.KnowsZone = info.Zones > 1;
    if (info.MaxVolume > 0) dialect.MaxVolume = info.MaxVolume;
    return info;
}

Dialect Client::Dialect() const {
    const MutexLock lock(mutex);
    return dialect;
}

Result<std::string> Client::ask(const Context& context, const std::string& path, std::string body) {
    http::ClientRequest request{.Body = std::move(body), .MaxBodySize = maxDocumentSize};
    if (!request.Body.empty()) {
        request.Method = "POST";
        request.Headers.Set("Content-Type", "text/xml");
    }
    const auto askAtPort = [&](std::string_view port) {
        request.Url = Format("http://{}{}{}", driver::URLHost(host), port, path);
        return web->Do(context, request);
    };
    const bool wasNew = isNew;
    auto answer = askAtPort(wasNew ? newWebPort : "");
    if (!wasNew && answer && answer->Status == forbidden) {
        isNew = true;
        answer = askAtPort(newWebPort);
    }
    // Another device may have had the receiver's address, and have forbidden the request.
    if (!answer) isNew = false;
    TRY(answer);
    if (answer->Status != 200) {
        return Errorf("denon: {} answered {}", path, answer->StatusText());
    }
    return std::move(answer->Body);
}

Error Lines(const Context& context, Stream& connection,
            const std::function<void(std::string_view line)>& handle) {
    LineReader reader(connection, maxLineLength, "\r\n");
    while (!context.Ended()) {
        TRY(const auto line, reader.Next(context));
        if (const auto text = Trim(line); !text.empty()) handle(text);
    }
    return context.Cause();
}

}  // namespace tarnwel::denon
