/*
 * Translates between a hub's JSON and the driver's types, without keeping any state. Outgoing
 * requests are built by the Get and Run functions and wrapped by Encode with the hub's ID and an
 * id of the caller's choice. Incoming text goes through ParseMessage, which sorts it into an
 * answer, a change of activity or nothing. An answer's data stays raw JSON, since only the caller
 * knows what it asked for and whether ParseConfig or ParseCurrentActivity fits.
 */
#include "internal/drivers/harmony/message.h"

#include <array>
#include <charconv>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/http/url.h"

namespace tarnwel::harmony {
namespace {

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

// Never fails: an id of the wrong kind, such as true, becomes empty, and the callers decide what
// an empty one means. Thus 3, 3e0 and "3" all give "3".
Result<void> FromJson(const json::Value& value, looseID& id) {
    if (const auto whole = value.Whole()) {
        id.text = std::to_string(*whole);
    } else if (const auto real = value.Real()) {
        // 5e-324, the smallest double, takes 326 characters in this form, so to_chars has room
        // enough. 1.2e21 is written as 1200000000000000000000.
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

// An answer may come without data, which gets an error of its own here. Members that are absent
// stay empty, as each kind of message fills only some.
Result<report> readReport(const json::Value& data) {
    if (data.IsNull()) return Error("no data");
    report read;
    TRY(json::Read(data, read));
    return read;
}

// Off is tested first, because the message may still name the activity that has ended: 7 with
// status 0 gives -1. A missing status counts as running, since a startActivityFinished message can
// carry the id alone. Status 1 changes nothing yet.
Message digestActivity(const json::Value& data) {
    const auto digest = readReport(data);
    if (!digest) return {};
    const auto& status = digest->activityStatus.text;
    if (status == statusOff) return ActivityChanged{AllOff};
    const bool running = status.empty() || status == statusStarted;
    if (!running || digest->activityID.text.empty()) return {};
    return ActivityChanged{digest->activityID.text};
}

}  // namespace

void Describe(json::Fields& fields, Activity& activity) {
    fields("id", activity.ID);
    fields("label", activity.Label);
}

Result<Hub> ParseProvision(std::string_view body) {
    const auto answer = json::Parse(body, {.FirstOnly = true});
    provisionInfo info;
    // A body that can't be parsed and data that can't be read end in the same wrapped error. If
    // "data" is missing, info stays empty and the check of the remote ID reports it.
    const auto read = answer ? json::Read((*answer)["data"], info) : Result<void>(answer.error());
    if (!read) return Wrap("harmony: provisioning", read.error());
    if (info.remoteID.text.empty()) return Error("harmony: the hub gave no remote ID");

    const auto server = http::ParseUrl(info.discoveryServer);
    return Hub{.RemoteID = info.remoteID.text, .Domain = server ? server->Host : ""};
}

// The hub repeats the id in its answer, so the caller must use a different one for each request
// that is still open.
std::string Request::Encode(const Hub& hub, const std::string& id) const {
    return json::Encode(json::Value::Object({
        {"hbus", json::Value::Object({{"cmd", Command}, {"id", id}, {"params", Params}})},
        {"hubId", hub.RemoteID},
        {"timeout", hubTimeoutSeconds},
    }));
}

Request GetConfig() {
    return {"vnd.logitech.harmony/vnd.logitech.harmony.engine?config",
            json::Value::Object({{"verb", "get"}})};
}

Request GetCurrentActivity() {
    return {"vnd.logitech.harmony/vnd.logitech.harmony.engine?getCurrentActivity",
            json::Value::Object({{"format", "json"}, {"verb", "get"}})};
}

// With AllOff as the id this stops the running activity. "async" is the text "true", not a JSON
// boolean.
Request RunActivity(const std::string& id) {
    return {"harmony.activityengine?runactivity",
            json::Value::Object({{"activityId", id},
                                 {"args", json::Value::Object({{"rule", "start"}})},
                                 {"async", "true"},
                                 {"timestamp", 0}})};
}

// An entry without an id is dropped, as it could be neither started nor recognised. The entry for
// AllOff and duplicates stay in the list.
Result<std::vector<Activity>> ParseConfig(const json::Value& data) {
    const auto config = readReport(data);
    if (!config) return Wrap("harmony: config", config.error());
    std::vector<Activity> activities;
    for (const auto& listed : config->activities) {
        if (!listed.id.text.empty()) activities.push_back({listed.id.text, listed.label});
    }
    return activities;
}

// A missing result is returned as an empty string, not as an error.
Result<std::string> ParseCurrentActivity(const json::Value& data) {
    const auto current = readReport(data);
    if (!current) return Wrap("harmony: current activity", current.error());
    return current->result.text;
}

// The type is looked at before the id, because a notification can have an id too and must not pass
// for the answer to a request. Other messages without an id match no request and are ignored.
Message ParseMessage(std::string_view text) {
    auto message = json::Decode<envelope>(text);
    if (!message) return {};
    if (message->type == "connect.stateDigest?notify" ||
        message->type == "harmony.engine?startActivityFinished") {
        return digestActivity(message->data);
    }
    if (message->id.text.empty()) return {};

    // A code may be 300 or "300". A missing or unreadable one counts as 0 and so as success.
    if (const auto code = ParseNumber(message->code.text).value_or(0); code > maxSuccessCode) {
        return Answer{message->id.text,
                      Errorf("harmony: hub said {} {}", code, OneLine(message->msg))};
    }
    return Answer{message->id.text, std::move(message->data)};
}

}  // namespace tarnwel::harmony
