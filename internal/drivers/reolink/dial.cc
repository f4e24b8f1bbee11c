/*
 * Opens signed-in connections to a camera, over UDP if it has a battery and over TCP otherwise.
 * The UDP way tries the last known address first and then searches the local networks. What it
 * finds is kept in a route that copies of the dialer share, so later dials profit from it. Around
 * such a dialer, one wrapper refuses a connection that reaches another saved camera, and a helper
 * runs a single request and logs out.
 */
#include "internal/drivers/reolink/dial.h"

#include <utility>

#include "base/current.h"
#include "base/text.h"
#include "internal/driver/kit/identity.h"
#include "internal/drivers/reolink/protocol/device.h"
#include "internal/drivers/reolink/udp/transport.h"
#include "platform/net/sweep.h"
#include "platform/net/tcp.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;

constexpr Duration dialTimeout = 20s;
constexpr Duration knownAddressTimeout = 6s;  // part of dialTimeout; the rest is for the search
constexpr std::string_view user = "admin";

struct route {
    const Account camera;
    const std::function<void(const net::Address&)> moved;
    Current<net::Address> address{camera.Addr()};
};

Result<std::unique_ptr<Stream>> connectUdp(const Context& context, route& to) {
    const auto known = *to.address.Get();
    if (!known.IsNone()) {
        TRY(auto socket, udp::ListenUDP());
        const Scope limited(context, knownAddressTimeout);
        auto stream = udp::DialUDP(limited, std::move(socket), known, to.camera.UID);
        // When just the 6 s have run out, the search below still has the rest of the 20 s. When
        // `context` itself has ended, a search would be pointless, so the failure is returned.
        if (stream || context.Ended()) return stream;
    }
    // The first socket was given away to the dial that failed, so the search needs its own.
    TRY(auto socket, udp::ListenUDP());
    TRY(auto found, udp::FindUDP(context, std::move(socket), net::LocalNetworks(), to.camera.UID));
    // A camera found where it was expected, perhaps because it answered too late before, isn't
    // reported as moved.
    if (found.Address != known) {
        to.address.Set(found.Address);
        if (to.moved) to.moved(found.Address);
    }
    return std::move(found.Stream);
}

Result<std::unique_ptr<Stream>> connectTcp(const Context& context, const route& to) {
    const auto address = to.camera.Addr();
    if (address.IsNone()) return ErrNoAddress;
    return net::ConnectTcp(context, {address, protocol::TcpPort});
}

Result<std::unique_ptr<protocol::Conn>> signIn(const Context& context, route& to) {
    const Scope limited(context, dialTimeout);
    TRY(auto stream, to.camera.HasBattery() ? connectUdp(limited, to) : connectTcp(limited, to));
    auto conn = protocol::NewConn(std::move(stream));
    TRY(conn->Login(context, user, to.camera.Password));
    return conn;
}

}  // namespace

Dialer NetDialer(const Account& camera, std::function<void(const net::Address&)> moved) {
    // Shared, because a `std::function` may be copied and the copies have to see the same found
    // address.
    const std::shared_ptr<route> to(new route{camera, std::move(moved)});
    return [to](const Context& context) { return signIn(context, *to); };
}

Dialer OnlyTo(const Account& camera, const driver::World& world, Dialer dial) {
    if (camera.HasBattery()) return dial;  // it answers only to its UID
    return [=](const Context& context) -> Result<std::unique_ptr<protocol::Conn>> {
        TRY(auto conn, dial(context));
        const auto version = protocol::ReadVersion(context, *conn);
        // A camera that doesn't tell its serial number gets the benefit of the doubt.
        if (!version || version->Serial == camera.Serial) return conn;
        if (Kept(world, {.Serial = version->Serial}).Serial.empty()) return conn;
        conn->Logout(context);
        return Detailed(driver::ErrStranger, Format("{}, not {}", version->Serial, camera.Serial));
    };
}

Result<void> WithCamera(const Context& context, const Dialer& dial, const Request& request) {
    TRY(const auto conn, dial(context));
    // Kept until after the logout, so the caller gets the request's own result.
    auto outcome = request(context, *conn);
    conn->Logout(context);
    return outcome;
}

}  // namespace tarnwel::reolink
