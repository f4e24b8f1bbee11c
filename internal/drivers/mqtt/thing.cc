#include "internal/drivers/mqtt/thing.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "internal/drivers/mqtt/topic.h"

namespace tarnwel::mqtt {
namespace {

// Checks that it has exactly the topics that its type needs.
Result<void> checkRoles(const Thing& thing) {
    if (thing.Get.empty() && thing.Set.empty()) {
        return Errorf("mqtt: {} needs a get or set topic", thing.Name);
    }
    if (!thing.Settable() && thing.Get.empty()) {
        return Errorf("mqtt: a {} reads its get topic, so {} needs one", thing.Type, thing.Name);
    }
    if (!thing.Settable() && !(thing.Set.empty() && thing.SetBrightness.empty())) {
        return Errorf("mqtt: a {} only reads, so {} takes no set topic", thing.Type, thing.Name);
    }
    if (thing.Type != "lightbulb" && thing.Dimmable()) {
        return Error("mqtt: only a lightbulb has brightness topics");
    }
    return {};
}

}  // namespace

Result<void> Thing::Check() const {
    if (std::ranges::find(Types, Type) == Types.end()) {
        return Errorf("mqtt: type {}: want one of {}", Quote(Type), JoinTexts(Types, ", "));
    }
    if (Trim(Name).empty()) return Errorf("mqtt: a {} needs a name", Type);
    TRY(checkRoles(*this));
    for (const auto& topic : {Set, SetBrightness}) {
        if (HasWildcard(topic)) {
            return Error("mqtt: can't publish to the wildcard topic " + Quote(topic));
        }
    }
    if (!OnValue.empty() && OnValue == OffValue) {
        return Errorf("mqtt: {}'s on and off payloads are both {}", Name, Quote(OnValue));
    }
    for (const auto& topic : {Get, Set, GetBrightness, SetBrightness}) TRY(CheckTopic(topic));
    return {};
}

bool Thing::Settable() const { return Type == "switch" || Type == "outlet" || Type == "lightbulb"; }

std::string_view Thing::Payload(bool on) const {
    const auto& own = on ? OnValue : OffValue;
    if (!own.empty()) return own;
    return on ? "true" : "false";
}

void Describe(json::Fields& fields, Thing& thing) {
    fields("id", thing.ID);
    fields("name", thing.Name);
    fields("type", thing.Type);
    fields("get", thing.Get, json::OmitEmpty);
    fields("set", thing.Set, json::OmitEmpty);
    fields("on_value", thing.OnValue, json::OmitEmpty);
    fields("off_value", thing.OffValue, json::OmitEmpty);
    fields("get_brightness", thing.GetBrightness, json::OmitEmpty);
    fields("set_brightness", thing.SetBrightness, json::OmitEmpty);
    fields("retain", thing.Retain, json::OmitEmpty);
}

std::vector<std::string> TopicsOf(const std::vector<Thing>& things) {
    std::vector<std::string> topics;
    for (const auto& thing : things) {
        if (!thing.Check()) continue;
        for (const auto& topic : {thing.Get, thing.GetBrightness}) {
            if (!topic.empty() && std::ranges::count(topics, topic) == 0) topics.push_back(topic);
        }
    }
    return topics;
}

}  // namespace tarnwel::mqtt
