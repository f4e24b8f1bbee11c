/*
 * Builds the JSON and the message heads with which characteristics travel to controllers, and
 * reads values back from JSON. An event takes the whole path: itemOf names the characteristic,
 * addValue adds its value, bodyOf wraps the items, and head goes in front with the body's size.
 * The add functions each fill in part of a JSON object and leave out members that don't apply.
 */
#include "homekit/hap/wire.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/text.h"
#include "platform/http/wire.h"

namespace tarnwel::hap {

namespace {

// Octets have no case here and become null like an empty value. Normalize turns them into text
// beforehand.
json::Value toJson(const Value& value) {
    if (value.Truth()) return *value.Truth();
    if (value.Whole()) return *value.Whole();
    if (value.Real()) return *value.Real();
    if (value.Text()) return *value.Text();
    return {};
}

// Most texts need no escapes in JSON.
bool isPlain(const std::string& text) {
    // The uint8_t matters: as a signed char, octets from 0x80 up would be negative. They fail the
    // test and go to the encoder.
    return std::none_of(text.begin(), text.end(), [](uint8_t c) {
        return c < 0x20 || c > 0x7E || c == '"' || c == '\\' || c == '<' || c == '>' || c == '&';
    });
}

// JSON has no NaN or infinity. Values of other kinds count as 0 here and pass.
bool fitsJson(const Value& value) { return std::isfinite(value.RealOr(0)); }

}  // namespace

std::string head(std::string_view protocol, int status, std::string_view type, size_t length) {
    http::Response response;
    response.Status = status;
    // 470 is HomeKit's own status, not one of HTTP's, so its reason is given here.
    if (status == 470) response.Reason = "Connection Authorization Required";
    if (length > 0) response.Headers.Add("Content-Type", std::string(type));
    response.Headers.Add("Content-Length", std::to_string(length));
    return http::MessageText(response, protocol);
}

json::Value itemOf(const key& name) {
    auto item = json::Value::Object();
    // An aid of 0 means that the item is written without one.
    if (name.aid != 0) item.Set("aid", name.aid);
    item.Set("iid", name.iid);
    return item;
}

std::string bodyOf(std::vector<json::Value> items) {
    auto body = json::Value::Object();
    body.Set("characteristics", json::Value::List(std::move(items)));
    return json::Encode(body);
}

std::string eventMessage(const key& name, const Value& value) {
    auto item = itemOf(name);
    addValue(item, value);
    // The body comes first because the head states its length.
    const std::string body = bodyOf({std::move(item)});
    return head("EVENT/1.0", 200, hapJson, body.size()) + body;
}

Value fromJson(const json::Value& value) {
    switch (value.Is()) {
        case json::Kind::Truth: return value.Truth();
        case json::Kind::Text: return value.Text();
        case json::Kind::Number:
            // Whole numbers are tried first, so 3 stays an int64_t and 3.5 becomes a double.
            if (const auto whole = value.Whole()) return *whole;
            if (const auto real = value.Real()) return *real;
            return {};
        default: return {};
    }
}

void addPermissions(json::Value& to, const Characteristic& characteristic) {
    constexpr struct {
        Permissions permission;
        const char* word;
    } words[] = {
        {Read, "pr"}, {Write, "pw"}, {Notify, "ev"}, {WriteResponse, "wr"}, {TimedWrite, "tw"}};
    auto list = json::Value::List();
    // The table sets the order: Notify and Read together always give ["pr","ev"].
    for (const auto& [permission, word] : words) {
        if ((characteristic.Perms & permission) != 0) list.Add(word);
    }
    if (!list.Items().empty()) to.Set("perms", std::move(list));
}

void addFormat(json::Value& to, const Characteristic& characteristic) {
    to.Set("format", std::string(FormatWord(characteristic.Format)));
}

void addValue(json::Value& to, const Value& value) {
    // An infinite value leaves "value" out, whereas an empty one writes null.
    if (fitsJson(value)) to.Set("value", toJson(value));
}

void addUnit(json::Value& to, const Characteristic& characteristic) {
    if (!characteristic.Unit.empty()) to.Set("unit", characteristic.Unit);
    // Tests whether a limit is there, not its value, so a minimum of 0 is still written.
    if (characteristic.Min) to.Set("minValue", *characteristic.Min);
    if (characteristic.Max) to.Set("maxValue", *characteristic.Max);
    if (characteristic.Step) to.Set("minStep", *characteristic.Step);
    if (characteristic.MaxLen > 0) to.Set("maxLen", characteristic.MaxLen);
    // Returns from the whole function, so a new member must be added above this line.
    if (characteristic.ValidValues.empty()) return;
    auto valid = json::Value::List();
    for (const auto value : characteristic.ValidValues) valid.Add(value);
    to.Set("valid-values", std::move(valid));
}

void appendValue(std::string& to, const Value& value) {
    // Plain text is only put in quotes, which saves building a JSON value. A number that isn't
    // finite appends nothing at all.
    if (value.Text() && isPlain(*value.Text())) {
        to.append(1, '"').append(*value.Text()).append(1, '"');
    } else if (fitsJson(value)) {
        to += json::Encode(toJson(value));
    }
}

}  // namespace tarnwel::hap
