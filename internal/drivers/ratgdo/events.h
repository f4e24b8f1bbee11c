#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/stream.h"
#include "platform/json/value.h"

namespace tarnwel::ratgdo {

// What an entity can be to the garage door. The saved features are such words too.
namespace kind {
inline constexpr std::string_view Door = "door";
inline constexpr std::string_view Light = "light";
inline constexpr std::string_view Lock = "lock";
inline constexpr std::string_view Motion = "motion";
inline constexpr std::string_view Obstruction = "obstruction";
}  // namespace kind

// One of the things that an ESPHome board has.
struct Entity {
    std::string ID;  // "cover-garage_door" of older firmware, or "cover/Garage Door"
    std::string Domain;
    std::string Object;

    std::string Path() const;
    std::string_view Kind() const;  // empty when it has none
};

Entity ParseEntity(std::string_view identity);

enum class DoorState : uint8_t { Open, Closed, Opening, Closing, Stopped };  // as HomeKit counts

// What the board tells of one entity.
struct EntityState {
    std::string ID;
    std::string NameID;  // of firmware that has both forms
    std::string State;
    std::string CurrentOperation;
    json::Value Value;
    std::optional<double> Position;  // 0 is closed, 1 open

    std::string_view Kind() const;
    Entity Address() const { return ParseEntity(NameID.empty() ? ID : NameID); }
    bool On() const;
    std::optional<DoorState> Door() const;
};

// Either may be missing.
struct Handlers {
    std::function<void()> OnHello;
    std::function<void(const EntityState&)> OnState;
};

// Reads Server-Sent Events until the stream or the context ends, and says why. Events of other
// names and malformed ones are passed over.
Error ReadEvents(const Context& context, Stream& stream, const Handlers& handlers);

}  // namespace tarnwel::ratgdo
