#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/drivers/reolink/protocol/conn.h"

namespace tarnwel::json {
class Fields;
}

// Pan and tilt. A busy camera is asked again for about 6 s.
namespace tarnwel::reolink::protocol {

// After these the connection is still good.
inline constexpr ErrorKind ErrRefused{"the camera refused"};
inline constexpr ErrorKind ErrCantTurn{"this camera can't turn"};

inline constexpr int MaxViewID = 64;

// A position that the camera has saved.
struct View {
    int ID = 0;  // from 1
    std::string Name;

    bool operator==(const View&) const = default;
};
void Describe(json::Fields& fields, View& view);

// Turns "up", "down", "left" or "right" for so long, at a speed from 1 to 64. The stop is sent
// whatever happened, also when the context has ended.
Result<void> Turn(const Context& context, Conn& conn, std::string_view direction, int speed,
                  Duration time);
Result<void> Stop(const Context& context, Conn& conn);

// In the camera's order; ErrCantTurn from a fixed one.
Result<std::vector<View>> Views(const Context& context, Conn& conn);
Result<std::vector<View>> ParseViews(std::string_view document);
// Saves the present position.
Result<void> SaveView(const Context& context, Conn& conn, int id, std::string_view name);
Result<void> GoToView(const Context& context, Conn& conn, int id);
// The name under which a view is saved: without markup, 31 octets at most. May be empty.
std::string ViewName(std::string_view text);

}  // namespace tarnwel::reolink::protocol
