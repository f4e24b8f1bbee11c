#pragma once

#include <atomic>
#include <memory>

#include "base/late_work.h"
#include "base/turns.h"
#include "internal/drivers/reolink/dial.h"

namespace tarnwel::reolink {

// Marks a failure of a steering request as final: the request isn't repeated, because the camera
// may have moved already, and the connection stays open. Keeps the text.
Error Final(const Error& error);

// All connections to one camera. Requests for pictures, settings and steering run one at a time;
// live views and alarms run in parallel.
//
// Any thread may call it. Every call ends with its context or with `life`, even while it waits for
// its turn.
class Sessions {
public:
    Sessions(const Context& life, Dialer dial);
    ~Sessions() { Close(); }

    // The number of live views; they count themselves. A camera gives no pictures or settings while
    // it streams.
    std::atomic<int> LiveViews = 0;

    // Returns a connection that the caller owns, without waiting for a turn.
    Result<std::unique_ptr<protocol::Conn>> Dial(const Context& context);
    // Runs the request on its own connection.
    Result<void> Run(const Context& context, const Request& request);
    // The same, but fails during a live view.
    Result<void> RunSettings(const Context& context, const Request& request);

    // Runs the request on the held connection, if there is one. If that is broken, it runs the
    // request again on a new one. With Keep::Yes, the connection is held for a minute afterwards,
    // so that the next press of an arrow needn't wake the camera.
    enum class Keep : bool { No, Yes };
    Result<void> Steer(const Context& context, Keep keep, const Request& request);

    void Close();  // ends all calls and hangs up

private:
    Result<void> steerHeld(const Context& context, Keep keep, const Request& request);
    void hangUp(const Context& context);
    void checkHeld(const Context& context);

    const Dialer dial;
    Scope life;

    Turns requests;
    Turns holding;  // taken after `requests`; guards the two below
    std::unique_ptr<protocol::Conn> held;
    MonoTime lastKept;

    LateWork check;
};

}  // namespace tarnwel::reolink
