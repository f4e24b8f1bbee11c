#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/drivers/reolink/protocol/conn.h"

namespace tarnwel::json {
class Fields;
}

// Pan and tilt. If the camera is busy, requests are repeated for about 6 s.
namespace tarnwel::reolink::protocol {

// After this error, too, the connection is still usable.
inline constexpr ErrorKind ErrCantTurn{"this camera can't turn"};

inline constexpr int MaxViewID = 64;

// A saved position.
struct View {
    int ID = 0;  // from 1
    std::string Name;

    bool operator==(const View&) const = default;
};
void Describe(json::Fields& fields, View& view);

// Turns "up", "down", "left" or "right" for `time`. Always sends the stop, even after a failure or
// the end of the context.
Result<void> Turn(const Context& context, Conn& conn, std::string_view direction, Duration time);

// Returns the saved views in the camera's order. Fails with ErrCantTurn for a fixed camera.
Result<std::vector<View>> Views(const Context& context, Conn& conn);
Result<std::vector<View>> ParseViews(std::string_view document);
// Saves the current position.
Result<void> SaveView(const Context& context, Conn& conn, int id, std::string_view name);
Result<void> GoToView(const Context& context, Conn& conn, int id);
// Makes a view's name from a text: without markup, at most 31 octets. Can be empty.
std::string ViewName(std::string_view text);

}  // namespace tarnwel::reolink::protocol
