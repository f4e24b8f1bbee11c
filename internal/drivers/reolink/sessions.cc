#include "internal/drivers/reolink/sessions.h"

#include <utility>

#include "base/current.h"
#include "base/text.h"
#include "internal/driver/kit/identity.h"
#include "internal/drivers/reolink/protocol/device.h"
#include "internal/drivers/reolink/protocol/steering.h"
#include "internal/drivers/reolink/udp/transport.h"
#include "platform/net/sweep.h"
#include "platform/net/tcp.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;

constexpr Duration dialTimeout = 20s;
constexpr Duration knownAddressTimeout = 6s;  // part of dialTimeout; the rest is for the search
constexpr Duration proofTimeout = 5s;         // for each one who answers the search

struct route {
    const Account camera;
    const std::function<void(const net::Address&)> moved;
    Current<net::Address> address{camera.Addr()};
};

using signedIn = Result<std::unique_ptr<protocol::Conn>>;

signedIn login(const Context& context, const Account& camera, std::unique_ptr<Stream> stream) {
    auto conn = protocol::NewConn(std::move(stream));
    TRY(conn->Login(context, camera.Password));
    return conn;
}

// A stranger gets no logout: its known text would help him to forge an answer.
signedIn loginWithProof(const Context& context, const Account& camera,
                        std::unique_ptr<Stream> stream) {
    TRY(auto conn, login(context, camera, std::move(stream)));
    TRY(const bool genuine, protocol::IsGenuine(context, *conn, camera.Serial));
    if (!genuine) return driver::ErrStranger;
    return conn;
}

// `refusal` is why the device at the known address isn't the camera, if one answered. If the search
// fails, returns the latest such reason.
signedIn search(const Context& context, route& to, std::optional<Error> refusal) {
    std::vector<net::Address> strangers;
    if (refusal) strangers.push_back(*to.address.Get());
    for (;;) {
        TRY(auto socket, udp::ListenUDP());
        auto found = udp::FindUDP(context, std::move(socket), net::LocalNetworks(), to.camera.UID,
                                  strangers);
        if (!found) return refusal.value_or(found.error());
        const Scope limited(context, proofTimeout);
        auto conn = loginWithProof(limited, to.camera, std::move(found->Stream));
        if (!conn) {
            strangers.push_back(found->Address);
            refusal = conn.error();
            continue;
        }
        if (found->Address != *to.address.Get()) {
            to.address.Set(found->Address);
            if (to.moved) to.moved(found->Address);
        }
        return conn;
    }
}

signedIn signInOverUdp(const Context& context, route& to) {
    const auto known = *to.address.Get();
    std::optional<Error> refusal;
    if (!known.IsNone()) {
        TRY(auto socket, udp::ListenUDP());
        const Scope limited(context, knownAddressTimeout);
        auto stream = udp::DialUDP(limited, std::move(socket), known, to.camera.UID);
        if (stream) {
            auto conn = login(context, to.camera, *std::move(stream));
            if (conn || !Is(conn.error(), protocol::ErrPassword)) return conn;
            refusal = conn.error();
        } else if (context.Ended()) {
            return stream.error();
        }
    }
    return search(context, to, std::move(refusal));
}

signedIn signInOverTcp(const Context& context, const Account& camera) {
    const auto address = camera.Addr();
    if (address.IsNone()) return ErrNoAddress;
    TRY(auto stream, net::ConnectTcp(context, {address, protocol::TcpPort}));
    return login(context, camera, std::move(stream));
}

constexpr Duration checkPeriod = 4s;  // also keeps a battery camera awake
constexpr Duration maxIdle = 60s;
constexpr Duration logoutTimeout = 1s;  // a broken connection gives no answer

constexpr ErrorKind errFinal{"final"};

// A context that ends when either of two contexts ends.
struct joint {
    joint(const Context& first, const Context& second)
        : Ctx(first), hook(second, [this] { Ctx.Cancel(); }) {}

    Scope Ctx;
    const EndHook hook;
};

bool brokeConnection(const Context& context, const Result<void>& outcome) {
    if (outcome || context.Ended()) return false;
    const auto& error = outcome.error();
    return !Is(error, errFinal) && !Is(error, protocol::ErrRefused) &&
           !Is(error, protocol::ErrCantTurn);
}

}  // namespace

Dialer NetDialer(const Account& camera, std::function<void(const net::Address&)> moved) {
    const std::shared_ptr<route> to(new route{camera, std::move(moved)});
    return [to](const Context& context) {
        const Scope limited(context, dialTimeout);
        return to->camera.HasBattery() ? signInOverUdp(limited, *to)
                                       : signInOverTcp(limited, to->camera);
    };
}

Dialer OnlyTo(const Account& camera, const driver::World& world, Dialer dial) {
    if (camera.HasBattery()) return dial;  // it answers only to its UID
    enum class telling : uint8_t { Unknown, Yes, Never };
    const auto tells = std::make_shared<std::atomic<telling>>(telling::Unknown);
    return [=](const Context& context) -> Result<std::unique_ptr<protocol::Conn>> {
        auto conn = dial(context);
        // After an outage, another camera may have its address.
        if (!conn && *tells == telling::Never) *tells = telling::Unknown;
        if (!conn || *tells == telling::Never) return conn;
        const auto version = protocol::ReadVersion(context, **conn);
        if (version) {
            *tells = telling::Yes;
        } else if (*tells == telling::Unknown && Is(version.error(), ErrTimeout) &&
                   !context.Ended()) {
            *tells = telling::Never;
        }
        if (!version || version->Serial == camera.Serial) return conn;
        if (Kept(world, {.Serial = version->Serial}).Serial.empty()) return conn;
        (*conn)->Logout(context);
        return Detailed(driver::ErrStranger, Format("{}, not {}", version->Serial, camera.Serial));
    };
}

Result<void> WithCamera(const Context& context, const Dialer& dial, const Request& request) {
    TRY(const auto conn, dial(context));
    auto outcome = request(context, *conn);
    conn->Logout(context);
    return outcome;
}

Error Final(const Error& error) { return {error.Text(), error, Error(errFinal)}; }

Sessions::Sessions(const Context& life, Dialer dial)
    : dial(std::move(dial)),
      life(life),
      check(this->life, "reolink hold", [this](const Context& context) { checkHeld(context); }) {}

Result<std::unique_ptr<protocol::Conn>> Sessions::Dial(const Context& context) {
    return dial(joint(context, life).Ctx);
}

Result<void> Sessions::Run(const Context& context, const Request& request) {
    const joint call(context, life);
    TRY(const auto mine, requests.Take(call.Ctx));
    if (life.Ended()) return life.Cause();  // `call` may not have noticed yet
    return WithCamera(call.Ctx, dial, request);
}

Result<void> Sessions::RunSettings(const Context& context, const Request& request) {
    if (LiveViews > 0) {
        return Error("the camera is showing a live view: close it in the Home app, then try again");
    }
    return Run(context, request);
}

Result<void> Sessions::Steer(const Context& context, Keep keep, const Request& request) {
    const joint call(context, life);
    TRY(const auto mine, requests.Take(call.Ctx));
    if (life.Ended()) return life.Cause();
    TRY(const auto holder, holding.Take(call.Ctx));

    if (held) {
        auto outcome = steerHeld(call.Ctx, keep, request);
        if (held) return outcome;
    }
    if (keep == Keep::No) return WithCamera(call.Ctx, dial, request);
    TRY(held, dial(call.Ctx));
    check.Set(checkPeriod);
    return steerHeld(call.Ctx, keep, request);
}

Result<void> Sessions::steerHeld(const Context& context, Keep keep, const Request& request) {
    auto outcome = request(context, *held);
    if (brokeConnection(context, outcome)) hangUp(context);
    if (keep == Keep::Yes) lastKept = context.Time().Now().Mono;
    return outcome;
}

void Sessions::hangUp(const Context& context) {
    held->Logout(Scope(context, logoutTimeout));
    held.reset();
}

void Sessions::checkHeld(const Context& context) {
    const auto holder = holding.TryTake();
    if (!holder) return check.Set(checkPeriod);
    if (!held) return;
    if (context.Time().Now().Mono - lastKept >= maxIdle || !protocol::Views(context, *held)) {
        return hangUp(context);
    }
    check.Set(checkPeriod);
}

void Sessions::Close() {
    life.Cancel();
    const auto holder = holding.Take(life.Detached());
    if (held) hangUp(life);
}

}  // namespace tarnwel::reolink
