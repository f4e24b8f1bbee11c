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
constexpr Duration startTime = 1200ms;  // it loses all commands in the second after "ZMON"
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
constexpr std::string_view marantzCode = "1";

// A receiver with the volume at its minimum reports "--".
int volumeOf(std::string_view decibels) {
    if (decibels.starts_with('+')) decibels.remove_prefix(1);
    const auto level = ParseReal(decibels);
    if (!level) return 0;
    return static_cast<int>(std::clamp<double>(*level + volumeAtZeroDecibels, 0, MaxVolume));
}

// Documents may name the network input after what it plays.
std::string inputOf(std::string_view source) {
    return source == "Internet Radio" ? "NET" : std::string(source);
}

State stateOf(std::string_view power, std::string_view source, std::string_view decibels,
              std::string_view mute) {
    return {
        .Power = SameIgnoringCase(power, "on"),
        .Input = inputOf(Trim(source)),
        .Volume = volumeOf(Trim(decibels)),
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

// The receiver wants "MV?" and "SISAT/CBL" unescaped.
std::string escapeBlanks(std::string_view command) {
    std::string escaped;
    for (const char c : command) escaped += c == ' ' ? std::string("%20") : std::string(1, c);
    return escaped;
}

Result<void> waitUntil(const Context& context, MonoTime time) {
    const auto pause = time - context.Time().Now().Mono;
    return pause > 0s ? Sleep(context, pause) : Result<void>();
}

}  // namespace

std::optional<State> ParseLine(std::string_view line) {
    const auto rest = line.substr(std::min<size_t>(line.size(), 2));
    // "PWON" only says that some zone is on.
    if (line == "ZMON" || line == "ZMOFF" || line == "PWSTANDBY") {
        return State{.Power = rest == "ON"};
    }
    if (line == "MUON" || line == "MUOFF") return State{.Mute = rest == "ON"};
    if (line.starts_with("SI") && !rest.empty()) return State{.Input = std::string(rest)};
    if (line.starts_with("MV") && (rest.size() == 2 || rest.size() == 3)) {
        const auto step = ParseNumber<uint8_t>(rest.substr(0, 2));  // a third digit is half a step
        if (step) return State{.Volume = *step};
    }
    return std::nullopt;
}

Result<State> ParseAnswers(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: status", root.error());
    const auto mainZone = root->All("cmd/zone1");  // one of each answer, in the questions' order
    if (mainZone.size() != std::size(questions)) return Error("denon: status is incomplete");
    return stateOf(mainZone[0]->Text, mainZone[1]->TextOf("source"), mainZone[2]->TextOf("volume"),
                   mainZone[3]->Text);
}

Result<State> ParseStatus(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: status", root.error());

    auto power = root->TextOf("ZonePower/value");
    if (power.empty()) power = root->TextOf("Power/value");
    if (power.empty()) return Error("denon: status has no power");
    return stateOf(power, root->TextOf("InputFuncSelect/value"), root->TextOf("MasterVolume/value"),
                   root->TextOf("Mute/value"));
}

Result<DeviceInfo> ParseDeviceInfo(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("denon: device info", root.error());
    return DeviceInfo{
        .Brand = Trim(root->TextOf("BrandCode")) == marantzCode ? "Marantz" : "Denon",
        .Model = modelOf(root->TextOf("ModelName")),
        .MAC = macOf(root->TextOf("MacAddress")),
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
    const MutexLock lock(mutex);
    TRY(waitUntil(context, std::max(startsUntil, nextWrite)));
    return write(context, *connection, question);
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
    MutexLock lock(mutex);
    if (context.Time().Now().Mono >= repeatUntil) unheard.clear();
    while (!unheard.empty()) {  // a newer command may take some out meanwhile
        const auto command = unheard.front();
        unheard.erase(unheard.begin());
        lock.Unlock();
        TRY(sendByWeb(context, command));
        lock.Lock();
    }
    return {};
}

Result<void> Client::Send(const Context& context, std::string_view command) {
    MutexLock lock(mutex);
    // Setting a value may be repeated until a newer command sets the same; "MVUP" may not.
    const bool setsValue = ParseLine(command).has_value();
    const auto isOutdated = [thing = command.substr(0, 2)](const std::string& earlier) {
        return earlier.starts_with(thing);
    };
    if (setsValue) std::erase_if(unheard, isOutdated);
    if (control) {
        TRY(waitUntil(context, std::max(startsUntil, nextWrite)));
        if (write(context, *control, command)) {
            if (setsValue) unheard.emplace_back(command);
            repeatUntil = nextWrite + lossTime;
            return {};
        }
        std::exchange(control, nullptr)->Close();
    }
    lock.Unlock();
    TRY(Repeat(context));
    return sendByWeb(context, command);
}

Result<void> Client::sendByWeb(const Context& context, std::string_view command) {
    MutexLock lock(mutex);
    TRY(waitUntil(context, startsUntil));
    lock.Unlock();
    TRY(ask(context, "/goform/formiPhoneAppDirect.xml?" + escapeBlanks(command)));
    lock.Lock();
    noteStart(context, command);
    return {};
}

// Detached, so that a caller who gives up doesn't break the shared connection.
Result<void> Client::write(const Context& context, Stream& to, std::string_view line) {
    auto written = to.Write(Scope(context.Detached(), writeTimeout), AsBytes(Format("{}\r", line)));
    nextWrite = context.Time().Now().Mono + commandGap;
    noteStart(context, line);
    return written;
}

void Client::noteStart(const Context& context, std::string_view command) {
    if (command == "ZMON") startsUntil = context.Time().Now().Mono + startTime;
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
    return ParseDeviceInfo(document);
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
