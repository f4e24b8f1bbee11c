#pragma once

#include <functional>
#include <memory>

#include "internal/drivers/reolink/account.h"
#include "internal/drivers/reolink/protocol/conn.h"

namespace tarnwel::reolink {

inline constexpr ErrorKind ErrNoAddress{"reolink: no address saved for the camera"};

// Returns a signed-in connection. The context only limits the dialling.
using Dialer = std::function<Result<std::unique_ptr<protocol::Conn>>(const Context&)>;
using Request = std::function<Result<void>(const Context&, protocol::Conn&)>;

// Dials within 20 s, over TCP or, for a battery camera, over UDP. If a battery camera isn't at its
// address, it searches for it, calls `moved` with the new address on the dialling thread, and
// starts there the next time. Any device can answer the search, so the camera has to show that it
// knows the password and has its serial number. Any thread may call it.
Dialer NetDialer(const Account& camera, std::function<void(const net::Address&)> moved = {});

// The same, but fails with driver::ErrStranger if another saved camera answers: after a power cut,
// two cameras may have swapped addresses. A camera that doesn't tell its serial number is asked
// again only after an outage.
Dialer OnlyTo(const Account& camera, const driver::World& world, Dialer dial);

// Runs the request on its own connection, and always logs out afterwards.
Result<void> WithCamera(const Context& context, const Dialer& dial, const Request& request);

}  // namespace tarnwel::reolink
