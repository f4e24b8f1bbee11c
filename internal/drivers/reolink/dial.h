#pragma once

#include <functional>
#include <memory>

#include "internal/drivers/reolink/account.h"
#include "internal/drivers/reolink/protocol/conn.h"

namespace tarnwel::reolink {

inline constexpr ErrorKind ErrNoAddress{"reolink: no address saved for the camera"};

// Gives a connection that is signed in. The context limits the dialling alone.
using Dialer = std::function<Result<std::unique_ptr<protocol::Conn>>(const Context&)>;
using Request = std::function<Result<void>(const Context&, protocol::Conn&)>;

// Dials within 20 s: over TCP, or a battery camera over UDP. One of those that isn't at its address
// is searched for; `moved` hears of the new address, on the dialling thread, and later calls begin
// there. Any thread may call it.
Dialer NetDialer(const Account& camera, std::function<void(const net::Address&)> moved = {});

// The same, but it fails with driver::ErrStranger when another of the saved cameras answers: after
// a power cut two may have got each other's address.
Dialer OnlyTo(const Account& camera, const driver::World& world, Dialer dial);

// Runs the request on a connection of its own, and logs out whatever came of it.
Result<void> WithCamera(const Context& context, const Dialer& dial, const Request& request);

}  // namespace tarnwel::reolink
