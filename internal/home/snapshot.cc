/*
 * Turns the app's JSON into a Snapshot or a list of changes, or into an error text for its user.
 * The JSON layer fills the structs through the Describe functions and FromJson, which already
 * refuses values of the wrong kind or size. The checks then run over the filled structs and stop
 * at the first failure, so a caller gets either a result within all limits or nothing. Names are
 * tidied last, and only in a snapshot.
 */
#include "internal/home/snapshot.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel::home {
namespace {

constexpr int64_t version = 1;
constexpr size_t maxRooms = 500;
constexpr size_t maxChanges = 1000;
constexpr size_t maxNameSize = 256;
constexpr size_t maxValueSize = 256;

constexpr json::Rules rules{.AnyCase = true};

Result<void> checkVersion(int64_t received) {
    if (received == version) return {};
    return Errorf("version {} isn't one this helper reads (it reads {}); update the helper",
                  received, version);
}

using ids = std::set<std::string_view>;

// `seen` holds views of the ids and not copies, so the structs that own them must stay unchanged
// while the set is in use. The caller chooses the scope of uniqueness by the set it passes.
Result<void> checkID(std::string_view what, std::string_view id, ids& seen) {
    if (id.empty() || id.size() > maxIDSize) {
        return Errorf("a {} needs an id of 1 to {} bytes", what, maxIDSize);
    }
    if (!seen.insert(id).second) return Errorf("two {}s have the id {}", what, id);
    return {};
}

bool areNames(std::initializer_list<std::string_view> texts) {
    return std::ranges::all_of(texts, [](auto text) { return text.size() <= maxNameSize; });
}

Result<void> checkControls(const Accessory& accessory) {
    // A new set for each accessory: control ids need to be unique only within their own accessory.
    ids seen;
    for (const auto& control : accessory.Controls) {
        if (const auto checked = checkID("control", control.ID, seen); !checked) {
            return Wrap("accessory " + accessory.ID, checked.error());
        }
        if (control.Kind.empty() || control.Kind.size() > maxIDSize || !areNames({control.Name})) {
            return Errorf("accessory {}: control {} needs a short kind", accessory.ID, control.ID);
        }
    }
    return {};
}

Result<void> checkAccessory(const Accessory& accessory) {
    if (!areNames({accessory.Name, accessory.Manufacturer, accessory.Model}) ||
        accessory.Device.size() > maxIDSize || accessory.Room.size() > maxIDSize) {
        return Errorf("accessory {}: a name is too long", accessory.ID);
    }
    if (accessory.Controls.size() > maxControls) {
        return Errorf("accessory {}: over {} controls", accessory.ID, maxControls);
    }
    return checkControls(accessory);
}

Result<void> check(const Snapshot& home) {
    // The version comes first because the other rules hold only for a format this code knows. List
    // sizes are checked before the loops, so an oversized list is refused without a walk through
    // it.
    TRY(checkVersion(home.Version));
    const auto& unit = home.TemperatureUnit;
    if (!unit.empty() && unit != "C" && unit != "F") {
        return Error("temperatureUnit is \"C\" or \"F\"");
    }
    if (home.Rooms.size() > maxRooms) return Errorf("over {} rooms", maxRooms);
    if (home.Accessories.size() > maxAccessories) {
        return Errorf("over {} accessories", maxAccessories);
    }
    if (!areNames({home.Home})) return Error("the home's name is too long");
    ids rooms;
    for (const auto& room : home.Rooms) {
        TRY(checkID("room", room.ID, rooms));
        if (!areNames({room.Name})) return Error("a room's name is too long");
    }
    ids accessories;
    for (const auto& accessory : home.Accessories) {
        TRY(checkID("accessory", accessory.ID, accessories));
        TRY(checkAccessory(accessory));
    }
    return {};
}

Result<void> check(const Change& change) {
    if (change.Accessory.empty()) return Error("a change needs its accessory");
    // One side asks whether the control is missing, the other whether the value is present, so
    // they are equal when just one of the two was given. A control without a value gives false and
    // false, a value without a control true and true; both are errors.
    if (change.Control.empty() == change.Value.has_value()) {
        return Error("a change's control and value go together");
    }
    if (change.Control.empty() && !change.Reachable) {
        return Error("a change needs a control and value, or reachable");
    }
    return {};
}

// A name of only blanks counts as empty.
void tidyNames(Snapshot& home) {
    // Runs after the checks, so an overlong name is refused and not silently shortened here.
    const auto tidy = [](std::string& name) { name = OneLine(name, maxNameSize); };
    tidy(home.Home);
    for (auto& room : home.Rooms) tidy(room.Name);
    for (auto& accessory : home.Accessories) {
        tidy(accessory.Name);
        for (auto& control : accessory.Controls) tidy(control.Name);
    }
}

}  // namespace

// A text or null has neither member set, so the result is then empty.
std::optional<double> Value::Number() const {
    if (Bool) return *Bool ? 1 : 0;
    return Num;
}

const Control* Accessory::Find(std::string_view control) const {
    const auto found = std::ranges::find(Controls, control, &Control::ID);
    return found == Controls.end() ? nullptr : &*found;
}

Control* Accessory::Find(std::string_view control) {
    // The cast only takes back the const added in this line: the accessory isn't const here, so
    // neither is the control that was found.
    return const_cast<Control*>(std::as_const(*this).Find(control));
}

Result<void> FromJson(const json::Value& from, Value& to) {
    // Clearing first keeps the rule that at most one member is set, even if `to` held a value of
    // another kind.
    to = {};
    switch (from.Is()) {
        // Null must return here, since an empty value is an error further down.
        case json::Kind::Null: return {};
        case json::Kind::Truth: to.Bool = from.Truth(); return {};
        case json::Kind::Number: to.Num = from.Real(); break;
        case json::Kind::Text: to.Text = from.Text(); break;
        default: break;
    }
    // Lists and objects set no member above, so they arrive here empty and are refused.
    if (to.IsNull()) return Error("a value must be a bool, a number, a string or null");
    if (to.Text && to.Text->size() > maxValueSize) {
        return Errorf("a value is over {} bytes", maxValueSize);
    }
    return {};
}

json::Value ToJson(const Value& from) {
    if (from.Bool) return *from.Bool;
    if (from.Num) return *from.Num;
    if (from.Text) return *from.Text;
    return {};
}

void Describe(json::Fields& fields, Control& control) {
    fields("id", control.ID);
    fields("kind", control.Kind);
    fields("name", control.Name);
    fields("value", control.Value);
}

void Describe(json::Fields& fields, Accessory& accessory) {
    fields("id", accessory.ID);
    fields("name", accessory.Name);
    fields("room", accessory.Room);
    fields("reachable", accessory.Reachable);
    fields("device", accessory.Device);
    fields("manufacturer", accessory.Manufacturer);
    fields("model", accessory.Model);
    fields("controls", accessory.Controls);
}

void Describe(json::Fields& fields, Room& room) {
    fields("id", room.ID);
    fields("name", room.Name);
}

void Describe(json::Fields& fields, Snapshot& home) {
    fields("version", home.Version);
    fields("home", home.Home);
    fields("at", home.At);
    fields("temperatureUnit", home.TemperatureUnit);
    fields("rooms", home.Rooms);
    fields("accessories", home.Accessories);
}

void Describe(json::Fields& fields, Change& change) {
    fields("accessory", change.Accessory);
    fields("control", change.Control);
    fields("value", change.Value);
    fields("reachable", change.Reachable);
    fields("at", change.At);
}

void Describe(json::Fields& fields, Changes& changes) {
    fields("version", changes.Version);
    fields("changes", changes.List);
}

// Errors from the JSON layer name a path with items counted from 1, such as "accessories: item 1";
// those from the checks name the ids, such as "accessory a".
Result<Snapshot> Decode(std::string_view text) {
    TRY(auto home, json::Decode<Snapshot>(text, rules));
    TRY(check(home));
    tidyNames(home);
    return home;
}

// One bad change refuses the whole list, so none of it gets applied. Several changes to the same
// control are fine and keep their order.
Result<Changes> DecodeChanges(std::string_view text) {
    TRY(auto changes, json::Decode<Changes>(text, rules));
    TRY(checkVersion(changes.Version));
    if (changes.List.size() > maxChanges) return Errorf("over {} changes", maxChanges);
    for (const auto& change : changes.List) TRY(check(change));
    return changes;
}

}  // namespace tarnwel::home
