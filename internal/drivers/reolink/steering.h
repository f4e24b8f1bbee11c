#pragma once

#include <list>
#include <vector>

#include "internal/cards/camera.h"
#include "internal/drivers/reolink/battery.h"

namespace tarnwel::reolink {

// Pan and tilt: for the camera's page, and a switch in Home for each saved view.
//
// Any thread may call it. Each request answers with what the camera sees afterwards, as far as it
// got.
class Steering {
public:
    struct Hooks {
        std::function<void()> Moved;  // perhaps: the picture that Home has is stale
        std::function<void(const std::vector<protocol::View>&)> Views;  // whenever they are read
    };

    // The switches' moves end with `life`.
    Steering(const Context& life, Sessions& sessions, Battery& battery, Logf logf, Hooks hooks);

    void AddSwitch(hap::Builder& builder, const protocol::View& view);  // before publication

    cards::CameraLook Look(const Context& context);
    cards::CameraLook Turn(const Context& context, cards::Direction direction,
                           cards::Stride stride);
    cards::CameraLook GoToView(const Context& context, int id);
    // Saves where it looks now, over the view of that name if there is one.
    cards::CameraLook SaveView(const Context& context, std::string_view name);

private:
    enum class size : bool { small, full };
    using step = std::function<Result<void>(const Context&, protocol::Conn&, cards::CameraLook&)>;

    cards::CameraLook steer(const Context& context, const step& request);
    Result<void> look(const Context& context, protocol::Conn& conn, size picture,
                      cards::CameraLook& seen);
    Result<void> lookAfter(const Context& context, protocol::Conn& conn, Duration settling,
                           size picture, cards::CameraLook& seen);
    void moveForHome(const Context& context, const protocol::View& view, hap::Characteristic& on);

    const Context life;
    Sessions& sessions;
    Battery& battery;
    const Logf logf;
    const Hooks hooks;

    std::list<LateWork> moves;  // one for each switch
};

}  // namespace tarnwel::reolink
