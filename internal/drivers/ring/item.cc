/*
 * Derives an item's key, number, model and label from its saved fields, and maps those fields to
 * their JSON names. The key joins kind and ID because a camera, its light and its siren share one
 * ID.
 */
#include "internal/drivers/ring/item.h"

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel::ring {

std::string Item::Key() const { return Format("ring:{}:{}", Kind, ID); }

std::optional<int64_t> Item::Number() const { return ParseNumber(ID); }

std::string Item::Model() const {
    if (!IsCamera()) return Kind;
    return Doorbell ? "Ring Doorbell" : "Ring Camera";
}

std::string Item::Label() const {
    const auto line = OneLine(Name);
    // The trimmed name is a view into `line`, so it is copied before `line` goes away.
    if (const auto name = TrimUtf8(line); !name.empty()) return std::string(name);
    if (Kind == kind::Light) return "Light";
    if (Kind == kind::Siren) return "Siren";
    if (Kind == kind::Mode) return "Ring Mode";
    return Type.empty() ? Model() : Type;
}

bool Item::IsOfHub() const {
    // A kind missing from this list counts as a hub's, so a new cloud kind must be added here, or
    // the merge would check it against the hubs' gaps.
    constexpr std::string_view others[] = {kind::Camera, kind::Light,    kind::Siren,
                                           kind::Chime,  kind::Intercom, kind::Mode};
    return std::ranges::count(others, Kind) == 0;
}

void Describe(json::Fields& fields, Item& item) {
    fields("kind", item.Kind);
    fields("id", item.ID);
    fields("name", item.Name);
    fields("location", item.Location);
    fields("doorbell", item.Doorbell, json::OmitEmpty);
    fields("type", item.Type, json::OmitEmpty);
    fields("motion", item.Motion, json::OmitEmpty);
    fields("save_battery", item.SaveBattery, json::OmitEmpty);
    fields("battery", item.Battery, json::OmitEmpty);
    fields("shows_battery", item.ShowsBattery, json::OmitEmpty);
    fields("hidden", item.Hidden, json::OmitEmpty);
}

}  // namespace tarnwel::ring
