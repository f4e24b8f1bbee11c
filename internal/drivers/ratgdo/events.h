#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/stream.h"
#include "platform/json/value.h"

namespace tarnwel::ratgdo {

// An entity's role at the garage door. The saved features use the same words.
namespace kind {
inline constexpr std::string_view Door = "door";
inline constexpr std::string_view Light = "light";
inline constexpr std::string_view Lock = "lock";
inline constexpr std::string_view Motion = "motion";
inline constexpr std::string_view Obstruction = "obstruction";
}  // namespace kind

// An entity of an ESPHome board.
struct Entity {
    std::string ID;  // "cover-garage_door" in older firmware, or "cover/Garage Door"
    std::string Domain;
    std::string Object;

    std::string Path() const;
    std::string_view Kind() const;  // one of the above, or ""
};

Entity ParseEntity(std::string_view identity);

enum class DoorState : uint8_t { Open, Closed, Opening, Closing, Stopped };  // HomeKit's numbers

// The board's report on one entity.
struct EntityState {
    std::string ID;
    std::string NameID;  // from firmware that sends both forms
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

// Reads Server-Sent Events until the stream or the context ends, and returns the reason. Skips
// malformed events and those with other names.
Error ReadEvents(const Context& context, Stream& stream, const Handlers& handlers);

}  // namespace tarnwel::ratgdo
