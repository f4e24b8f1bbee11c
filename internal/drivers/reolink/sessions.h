#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "base/late_work.h"
#include "base/turns.h"
#include "internal/drivers/reolink/account.h"
#include "internal/drivers/reolink/protocol/conn.h"

namespace tarnwel::reolink {

// Returns a signed-in connection. The context only limits the dialling.
using Dialer = std::function<Result<protocol::ConnPtr>(const Context&)>;
using Request = std::function<Result<void>(const Context&, protocol::Conn&)>;

// Dials within 20 s, over TCP or, for a battery camera, over UDP. If a battery camera can't be
// signed in to at its address, it searches for it, and starts at the new address the next time. Any
// device can answer the search, so the camera has to show that it knows the password and has its
// serial number.
//
// Any thread may call it, and they dial one after another: a camera that has refused a few wrong
// passwords refuses the right one, too. So after a refusal the dialer pauses, until somebody saves
// another access or sets up a camera.
Dialer NetDialer(const Account& camera, const driver::World& world);
Dialer NetDialer(const Account& camera);  // neither reads nor writes the saved record

// The same, but fails with driver::ErrStranger if another saved camera answers: after a power cut,
// two cameras may have swapped addresses. A camera that doesn't tell its serial number is asked
// again only after an outage.
Dialer OnlyTo(const Account& camera, const driver::World& world, Dialer dial);

// Runs the request on its own connection, and always logs out afterwards.
Result<void> WithCamera(const Context& context, const Dialer& dial, const Request& request);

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
    Result<protocol::ConnPtr> Dial(const Context& context);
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
    protocol::ConnPtr held;
    MonoTime lastKept;

    LateWork check;
};

}  // namespace tarnwel::reolink
