#include "homekit/hap/database.h"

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

json::Value describe(Characteristic& characteristic, bool withValue) {
    auto item = json::Value::Object();
    item.Set("iid", characteristic.IID);
    item.Set("type", characteristic.Type);
    addPermissions(item, characteristic);
    addFormat(item, characteristic);
    if (withValue && (characteristic.Perms & Read) != 0) {
        const auto value = characteristic.read();
        item.Set("value", value ? toJson(*value) : json::Value());
    }
    addUnit(item, characteristic);
    return item;
}

json::Value describe(const Service& service, bool withValues) {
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
    auto list = json::Value::List();
    for (const auto& characteristic : service.Chars)
        list.Add(describe(*characteristic, withValues));
    item.Set("characteristics", std::move(list));
    return item;
}

}  // namespace

std::string database(const std::vector<AccessoryPtr>& accessories, bool withValues) {
    auto list = json::Value::List();
    for (const auto& accessory : accessories) {
        auto services = json::Value::List();
        for (const auto& service : accessory->Services)
            services.Add(describe(*service, withValues));
        auto item = json::Value::Object();
        item.Set("aid", accessory->AID);
        item.Set("services", std::move(services));
        list.Add(std::move(item));
    }
    auto all = json::Value::Object();
    all.Set("accessories", std::move(list));
    return json::Encode(all);
}

std::string configHash(const std::vector<AccessoryPtr>& accessories) {
    return Hex(crypto::Sha256(AsBytes(database(accessories, false))));
}

}  // namespace tarnwel::hap
