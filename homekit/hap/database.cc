#include "homekit/hap/database.h"

#include <algorithm>

#include "base/text.h"
#include "platform/crypto/hash.h"

namespace tarnwel::hap {

json::Value toJson(const Value& value) {
    if (value.Truth()) return *value.Truth();
    if (value.Whole()) return *value.Whole();
    if (value.Real()) return *value.Real();
    if (value.Text()) return *value.Text();
    return {};
}

Value fromJson(const json::Value& value) {
    switch (value.Is()) {
        case json::Kind::Truth: return value.Truth();
        case json::Kind::Text: return value.Text();
        case json::Kind::Number:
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
    for (const auto& [permission, word] : words) {
        if ((characteristic.Perms & permission) != 0) list.Add(word);
    }
    if (!list.Items().empty()) to.Set("perms", std::move(list));
}

void addFormat(json::Value& to, const Characteristic& characteristic) {
    to.Set("format", std::string(FormatWord(characteristic.Format)));
}

void addUnit(json::Value& to, const Characteristic& characteristic) {
    if (!characteristic.Unit.empty()) to.Set("unit", characteristic.Unit);
    if (characteristic.Min) to.Set("minValue", *characteristic.Min);
    if (characteristic.Max) to.Set("maxValue", *characteristic.Max);
    if (characteristic.Step) to.Set("minStep", *characteristic.Step);
    if (characteristic.MaxLen > 0) to.Set("maxLen", characteristic.MaxLen);
    if (characteristic.ValidValues.empty()) return;
    auto valid = json::Value::List();
    for (const auto value : characteristic.ValidValues) valid.Add(value);
    to.Set("valid-values", std::move(valid));
}

namespace {

// Most texts stand in JSON as they are.
bool isPlain(const std::string& text) {
    return std::none_of(text.begin(), text.end(), [](uint8_t c) {
        return c < 0x20 || c > 0x7E || c == '"' || c == '\\' || c == '<' || c == '>' || c == '&';
    });
}

}  // namespace

void appendJson(std::string& to, const Value& value) {
    if (value.Truth()) {
        to += *value.Truth() ? "true" : "false";
    } else if (value.Whole()) {
        to += std::to_string(*value.Whole());
    } else if (value.Text() && isPlain(*value.Text())) {
        to += '"';
        to += *value.Text();
        to += '"';
    } else {
        to += json::Encode(toJson(value));
    }
}

namespace {

// An object's members without its braces.
std::string members(const json::Value& object) {
    const std::string text = json::Encode(object);
    return text.substr(1, text.size() - 2);
}

std::string openService(const Service& service) {
    auto item = json::Value::Object();
    item.Set("iid", service.IID);
    item.Set("type", service.Type);
    if (service.Primary) item.Set("primary", true);
    if (service.Hidden) item.Set("hidden", true);
    if (!service.Linked.empty()) {
        auto linked = json::Value::List();
        for (const auto& other : service.Linked) linked.Add(other->IID);
        item.Set("linked", std::move(linked));
    }
    return "{" + members(item) + ",\"characteristics\":[";
}

}  // namespace

database::database(const std::vector<AccessoryPtr>& accessories) {
    pieces.push_back({"{\"accessories\":[", nullptr});
    const auto text = [&]() -> std::string& { return pieces.back().text; };
    const auto comma = [&] {
        if (text().ends_with('}')) text() += ',';
    };
    for (const auto& accessory : accessories) {
        comma();
        text() += Format("{{\"aid\":{},\"services\":[", accessory->AID);
        for (const auto& service : accessory->Services) {
            comma();
            text() += openService(*service);
            for (const auto& characteristic : service->Chars) {
                comma();
                add(characteristic);
            }
            text() += "]}";
        }
        text() += "]}";
    }
    text() += "]}";
}

void database::add(const CharacteristicPtr& characteristic) {
    auto before = json::Value::Object();
    before.Set("iid", characteristic->IID);
    before.Set("type", characteristic->Type);
    addPermissions(before, *characteristic);
    addFormat(before, *characteristic);
    pieces.back().text += "{" + members(before);
    if ((characteristic->Perms & Read) != 0) {
        pieces.back().value = characteristic;
        pieces.emplace_back();
    }
    auto after = json::Value::Object();
    addUnit(after, *characteristic);
    if (!after.Members().empty()) pieces.back().text += "," + members(after);
    pieces.back().text += "}";
}

std::string database::Text() const {
    std::string all;
    all.reserve(pieces.size() * 128);
    for (const auto& [text, characteristic] : pieces) {
        all += text;
        if (!characteristic) continue;
        const auto value = characteristic->read();
        all += ",\"value\":";
        appendJson(all, value ? *value : Value());
    }
    return all;
}

std::string database::Hash() const {
    std::string structure;
    for (const auto& piece : pieces) structure += piece.text;
    return Hex(crypto::Sha256(AsBytes(structure)));
}

}  // namespace tarnwel::hap
