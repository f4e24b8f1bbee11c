#pragma once

#include <list>
#include <vector>

#include "internal/cards/camera.h"
#include "internal/drivers/reolink/battery.h"
#include "internal/drivers/reolink/protocol/live.h"

namespace tarnwel::reolink {

// Pan and tilt: for the camera's page, and a switch in Home for each saved view.
//
// Any thread may call it. Each request returns the camera's picture and views afterwards, as far as
// they could be read.
class Steering {
public:
    struct Hooks {
        std::function<void()> Moved;  // the camera may have moved, so Home's picture is old
        std::function<void(const std::vector<protocol::View>&)> Views;  // after each reading
    };

    // The switches' moves end with `life`.
    Steering(const Context& life, Sessions& sessions, Battery& battery, Logf logf, Hooks hooks);

    void AddSwitch(hap::Builder& builder, const protocol::View& view);  // before publication

    cards::CameraLook Look(const Context& context);
    cards::CameraLook Turn(const Context& context, cards::Direction direction,
                           cards::Stride stride);
    cards::CameraLook GoToView(const Context& context, int id);
    // Saves the current position. Replaces a view of the same name.
    cards::CameraLook SaveView(const Context& context, std::string_view name);

private:
    using step = std::function<Result<void>(const Context&, protocol::Conn&, cards::CameraLook&)>;

    cards::CameraLook steer(const Context& context, const step& request);
    Result<void> look(const Context& context, protocol::Conn& conn, protocol::Picture picture,
                      cards::CameraLook& seen);
    Result<void> lookAfter(const Context& context, protocol::Conn& conn, Duration settling,
                           protocol::Picture picture, cards::CameraLook& seen);
    void moveForHome(const Context& context, const protocol::View& view, hap::Characteristic& on);

    const Context life;
    Sessions& sessions;
    Battery& battery;
    const Logf logf;
    const Hooks hooks;

    std::list<LateWork> moves;  // one for each switch
};

}  // namespace tarnwel::reolink
