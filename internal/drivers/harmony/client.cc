#include "internal/drivers/harmony/client.h"

#include <array>
#include <charconv>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/kit/setting.h"
#include "platform/http/client.h"
#include "platform/http/url.h"
#include "platform/net/host_port.h"
#include "platform/websocket/client.h"

namespace tarnwel::harmony {
namespace {

using namespace std::chrono_literals;
using json::Value;

constexpr int hubTimeoutSeconds = 30;
constexpr int64_t maxSuccessCode = 299;

// Values of "activityStatus". The others mean that an activity is still starting or stopping.
constexpr std::string_view statusOff = "0";
constexpr std::string_view statusStarted = "2";

// A text, or a number in its shortest digits without an exponent. Anything else is empty.
struct looseID {
    std::string text;
};

json::Value ToJson(const looseID& id) { return id.text; }

Result<void> FromJson(const json::Value& value, looseID& id) {
    if (const auto whole = value.Whole()) {
        id.text = std::to_string(*whole);
    } else if (const auto real = value.Real()) {
        std::array<char, 400> digits{};  // any double fits
        const auto end = std::to_chars(digits.data(), digits.data() + digits.size(), *real,
                                       std::chars_format::fixed);
        id.text.assign(digits.data(), end.ptr);
    } else {
        id.text = value.Text();
    }
    return {};
}

struct envelope {
    looseID id;
    looseID code;
    std::string msg;
    std::string type;
    json::Value data;
};

void Describe(json::Fields& fields, envelope& message) {
    fields("id", message.id);
    fields("code", message.code);
    fields("msg", message.msg);
    fields("type", message.type);
    fields("data", message.data);
}

struct provisionInfo {
    looseID remoteID;
    std::string discoveryServer;
};

void Describe(json::Fields& fields, provisionInfo& info) {
    fields("activeRemoteId", info.remoteID);
    fields("discoveryServer", info.discoveryServer);
}

struct listedActivity {
    looseID id;
    std::string label;
};

void Describe(json::Fields& fields, listedActivity& activity) {
    fields("id", activity.id);
    fields("label", activity.label);
}

// The "data" of answers and notifications; each of them fills its own members.
struct report {
    std::vector<listedActivity> activities;
    looseID result;
    looseID activityID;
    looseID activityStatus;
};

void Describe(json::Fields& fields, report& data) {
    fields("activity", data.activities);
    fields("result", data.result);
    fields("activityId", data.activityID);
    fields("activityStatus", data.activityStatus);
}

Result<report> readReport(const json::Value& data) {
    if (data.IsNull()) return Error("no data");
    report read;
    TRY(json::Read(data, read));
    return read;
}

Message digestActivity(const json::Value& data) {
    const auto digest = readReport(data);
    if (!digest) return {};
    const auto& status = digest->activityStatus.text;
    if (status == statusOff) return ActivityChanged{AllOff};
    const bool running = status.empty() || status == statusStarted;
    if (!running || digest->activityID.text.empty()) return {};
    return ActivityChanged{digest->activityID.text};
}

constexpr std::string_view port = "8088";
constexpr auto connectTimeout = 10s;
constexpr auto callTimeout = 30s;
constexpr auto pingPeriod = 50s;
constexpr size_t maxProvisionSize = 1 << 20;

// A hub answers only its maker's web application.
constexpr driver::Setting origin{"TARNWEL_HARMONY_ORIGIN", "http://sl.dhg.myharmony.com"};

}  // namespace

void Describe(json::Fields& fields, Activity& activity) {
    fields("id", activity.ID);
    fields("label", activity.Label);
}

Result<Hub> ParseProvision(std::string_view body) {
    const auto answer = json::Parse(body, {.FirstOnly = true});
    provisionInfo info;
    const auto read = answer ? json::Read((*answer)["data"], info) : Result<void>(answer.error());
    if (!read) return Wrap("harmony: provisioning", read.error());
    if (info.remoteID.text.empty()) return Error("harmony: the hub gave no remote ID");

    const auto server = http::ParseUrl(info.discoveryServer);
    return Hub{.RemoteID = info.remoteID.text, .Domain = server ? server->Host : ""};
}

Result<std::vector<Activity>> ParseConfig(const json::Value& data) {
    const auto config = readReport(data);
    if (!config) return Wrap("harmony: config", config.error());
    std::vector<Activity> activities;
    for (const auto& listed : config->activities) {
        if (!listed.id.text.empty()) activities.push_back({listed.id.text, listed.label});
    }
    return activities;
}

Result<std::string> ParseCurrentActivity(const json::Value& data) {
    const auto current = readReport(data);
    if (!current) return Wrap("harmony: current activity", current.error());
    return current->result.text;
}

Message ParseMessage(std::string_view text) {
    auto message = json::Decode<envelope>(text);
    if (!message) return {};
    if (message->type == "connect.stateDigest?notify" ||
        message->type == "harmony.engine?startActivityFinished") {
        return digestActivity(message->data);
    }
    if (message->id.text.empty()) return {};

    if (const auto code = ParseNumber(message->code.text).value_or(0); code > maxSuccessCode) {
        return Answer{message->id.text,
                      Errorf("harmony: hub said {} {}", code, OneLine(message->msg))};
    }
    return Answer{message->id.text, std::move(message->data)};
}

Session::Session(std::unique_ptr<ws::Conn> conn, Hub hub, Clock& clock, OnActivity onActivity)
    : conn(std::move(conn)),
      hub(std::move(hub)),
      onActivity(std::move(onActivity)),
      reader("harmony read", [this, &clock] {
          auto why = read(Context::Root(clock));
          const MutexLock lock(mutex);
          failure = std::move(why);
          changed.NotifyAll();
      }) {}

Result<std::vector<Activity>> Session::Activities(const Context& context) {
    TRY(const auto data, call(context, "vnd.logitech.harmony/vnd.logitech.harmony.engine?config",
                              Value::Object({{"verb", "get"}})));
    return ParseConfig(data);
}

Result<std::string> Session::Current(const Context& context) {
    TRY(const auto data,
        call(context, "vnd.logitech.harmony/vnd.logitech.harmony.engine?getCurrentActivity",
             Value::Object({{"format", "json"}, {"verb", "get"}})));
    return ParseCurrentActivity(data);
}

Result<void> Session::Start(const Context& context, const std::string& activity) {
    TRY(call(context, "harmony.activityengine?runactivity",
             Value::Object({{"activityId", activity},
                            {"args", Value::Object({{"rule", "start"}})},
                            {"async", "true"},
                            {"timestamp", 0}})));
    return {};
}

Error Session::KeepUp(const Context& context) {
    while (true) {
        const Scope pause(context, pingPeriod);
        MutexLock lock(mutex);
        if (changed.Wait(pause, mutex, [&]() REQUIRES(mutex) { return failure.has_value(); })) {
            return *failure;
        }
        lock.Unlock();
        TRY(conn->Ping(Scope(context, callTimeout)));
    }
}

void Session::Close() {
    if (!reader.Joinable()) return;
    conn->Close();
    reader.Join();
}

Result<Value> Session::call(const Context& context, std::string_view command, Value params) {
    const Scope limited(context, callTimeout);
    MutexLock lock(mutex);
    if (failure) return ws::ErrClosed;
    const auto id = std::to_string(++lastID);
    // Before the request, since the answer may be quick.
    const auto place = pending.try_emplace(id).first;
    lock.Unlock();

    const auto request = Value::Object(
        {{"hbus", Value::Object({{"cmd", command}, {"id", id}, {"params", std::move(params)}})},
         {"hubId", hub.RemoteID},
         {"timeout", hubTimeoutSeconds}});
    const auto written = conn->WriteText(limited, json::Encode(request));

    lock.Lock();
    if (written) {
        changed.Wait(limited, mutex, [&]() REQUIRES(mutex) { return place->second || failure; });
    }
    auto answer = std::move(pending.extract(place).mapped());
    TRY(written);
    if (answer) return *std::move(answer);
    return failure ? Error(ws::ErrClosed) : limited.Cause();
}

Error Session::read(const Context& context) {
    while (true) {
        TRY(const auto received, conn->Read(context));
        auto message = ParseMessage(received.Payload);
        if (auto* answer = std::get_if<Answer>(&message)) deliver(std::move(*answer));
        const auto* change = std::get_if<ActivityChanged>(&message);
        if (change != nullptr && onActivity) onActivity(change->ID);
    }
}

// A hub may answer a request several times. Only the first answer counts.
void Session::deliver(Answer answer) {
    const MutexLock lock(mutex);
    const auto place = pending.find(answer.ID);
    if (place == pending.end() || place->second) return;
    place->second = std::move(answer.Data);
    changed.NotifyAll();
}

Network::Network()
    : Dial([](const Context& context, const std::string& url, const http::HeaderList& headers) {
          return ws::Dial(context, url, headers);
      }) {}

Client::Client(driver::World world, const std::string& host)
    : world(std::move(world)), authority(net::JoinHostPort(host, port)) {}

Result<Hub> Client::Provision(const Context& context) const {
    const http::ClientRequest request{
        .Method = "POST",
        .Url = Format("http://{}/", authority),
        .Headers = {{"Origin", origin.Get()},
                    {"Content-Type", "application/json"},
                    {"Accept", "utf-8"}},
        .Body = R"({"id":1,"cmd":"setup.account?getProvisionInfo","params":{}})",
        .MaxBodySize = maxProvisionSize,
    };
    TRY(const auto response, world.NewClient({.Limit = connectTimeout})->Do(context, request));
    if (response.Status != 200) return Error("harmony: provisioning: " + response.StatusText());
    return ParseProvision(response.Body);
}

Result<std::unique_ptr<Session>> Client::Connect(const Context& context, const Hub& hub,
                                                 OnActivity onActivity) const {
    const auto url = Format("ws://{}/?domain={}&hubId={}", authority, http::EscapeQuery(hub.Domain),
                            http::EscapeQuery(hub.RemoteID));
    const Scope limited(context, connectTimeout);
    TRY(auto conn, world.Shared.Of<Network>()->Dial(limited, url, {{"Origin", origin.Get()}}));
    return std::make_unique<Session>(std::move(conn), hub, context.Time(), std::move(onActivity));
}

}  // namespace tarnwel::harmony
