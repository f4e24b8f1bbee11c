#pragma once

#include <atomic>
#include <memory>

#include "base/late_work.h"
#include "base/turns.h"
#include "internal/drivers/reolink/dial.h"

namespace tarnwel::reolink {

// Marks the failure of a steering request after which the connection is not to be given up, nor the
// request repeated: the camera may have moved already. The text stays as it is.
Error Final(const Error& error);

// All connections to one camera. Pictures, settings and steering take turns; live views and alarms
// run beside them.
//
// Any thread may call it. Every call ends with its context or with `life`, also while it waits for
// its turn.
class Sessions {
public:
    Sessions(const Context& life, Dialer dial);
    ~Sessions() { Close(); }

    // Counted by the live views. A camera that is streaming gives no pictures or settings.
    std::atomic<int> LiveViews = 0;

    // A connection that is the caller's, out of turn.
    Result<std::unique_ptr<protocol::Conn>> Dial(const Context& context);
    // On a connection of its own.
    Result<void> Run(const Context& context, const Request& request);
    // The same, but refused during a live view.
    Result<void> RunSettings(const Context& context, const Request& request);

    // On the connection that is held, if there is one; when that turns out broken, once more on a
    // new one. After a request that says to keep it, it is held for a minute, so that the next
    // press of an arrow needn't wake the camera.
    enum class Keep : bool { No, Yes };
    Result<void> Steer(const Context& context, Keep keep, const Request& request);

    void Close();  // ends all calls, and hangs up

private:
    Result<void> steerHeld(const Context& context, Keep keep, const Request& request);
    void hangUp(const Context& context);
    void checkHeld(const Context& context);

    const Dialer dial;
    Scope life;

    Turns requests;
    Turns holding;  // taken second; guards the two below
    std::unique_ptr<protocol::Conn> held;
    MonoTime lastKept;

    LateWork check;
};

}  // namespace tarnwel::reolink
