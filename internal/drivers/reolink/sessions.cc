#include "internal/drivers/reolink/sessions.h"

#include <utility>

#include "base/text.h"
#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/sign_in_pause.h"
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
constexpr Duration loginTimeout = 5s;         // for each one who answers over UDP
constexpr Backoff::Rule refusedLogin{.First = 1min, .Max = 30min};

using protocol::ConnPtr;

Result<ConnPtr> login(const Context& context, const Access& access,
                      std::unique_ptr<Stream> stream) {
    auto conn = protocol::NewConn(std::move(stream));
    TRY(conn->Login(context, access.Password));
    return conn;
}

// The way to one camera.
class route {
public:
    route(const Account& camera, driver::SavedAccess<Access> access)
        : camera(camera), access(std::move(access)) {}

    Result<ConnPtr> Dial(const Context& context) {
        TRY(const auto mine, dialling.Take(context));
        if (access.Renew()) refusals.End();
        if (refusals.MayTry(context.Time().Now().Mono)) refusers.clear();
        const Scope limited(context, dialTimeout);
        auto conn = camera.HasBattery() ? overUdp(limited) : overTcp(limited);
        if (conn) refusals.End();
        return conn;
    }

private:
    Result<ConnPtr> overTcp(const Context& context) {
        if (access->Address.IsNone()) return ErrNoAddress;
        TRY(mayAsk(context, access->Address));
        TRY(auto stream, net::ConnectTcp(context, {access->Address, protocol::TcpPort}));
        return noting(context, access->Address, login(context, *access, std::move(stream)));
    }

    Result<ConnPtr> overUdp(const Context& context) {
        if (access->Address.IsNone()) return search(context);
        auto conn = atKnownAddress(context);
        return conn || context.Ended() ? std::move(conn) : search(context);
    }

    // Another device may have the address now, which is silent or refuses.
    Result<ConnPtr> atKnownAddress(const Context& context) {
        TRY(mayAsk(context, access->Address));
        TRY(auto stream,
            udp::DialUDP(Scope(context, knownAddressTimeout), access->Address, camera.UID));
        const Scope limited(context, loginTimeout);
        return noting(context, access->Address, login(limited, *access, std::move(stream)));
    }

    // If it fails, returns why the last device that answered isn't the camera.
    Result<ConnPtr> search(const Context& context) {
        auto strangers = refusers;
        auto why = refusals.MayTry(context.Time().Now().Mono);
        for (;;) {
            auto found = udp::FindUDP(context, net::LocalNetworks(), camera.UID, strangers);
            if (!found) return why ? found.error() : why.error();
            const Scope limited(context, loginTimeout);
            auto conn =
                noting(context, found->Address, loginWithProof(limited, std::move(found->Stream)));
            if (conn) {
                moveTo(found->Address);
                return conn;
            }
            strangers.push_back(found->Address);
            why = conn.error();
        }
    }

    // A stranger gets no logout: its known text would help him to forge an answer.
    Result<ConnPtr> loginWithProof(const Context& context, std::unique_ptr<Stream> stream) const {
        TRY(auto conn, login(context, *access, std::move(stream)));
        TRY(const bool genuine, protocol::IsGenuine(context, *conn, camera.Serial));
        if (!genuine) return driver::ErrStranger;
        return conn;
    }

    void moveTo(const net::Address& address) {
        if (address == access->Address) return;
        access.Learn([&](Access& now) { now.Address = address; });
    }

    // Fails with the refusal during the pause after it. Another device's needn't keep us from a
    // camera that is elsewhere.
    Result<void> mayAsk(const Context& context, const net::Address& address) const {
        if (std::ranges::count(refusers, address) == 0) return {};
        return refusals.MayTry(context.Time().Now().Mono);
    }
    Result<ConnPtr> noting(const Context& context, const net::Address& address,
                           Result<ConnPtr> conn) {
        if (!conn && Is(conn.error(), protocol::ErrPassword)) {
            refusers.push_back(address);
            refusals.Refused(conn.error(), context.Time().Now().Mono);
        }
        return conn;
    }

    const Account camera;

    Turns dialling;  // guards the following
    driver::SavedAccess<Access> access;
    driver::SignInPause refusals{refusedLogin};
    std::vector<net::Address> refusers;  // devices that have refused the password
};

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

Dialer NetDialer(const Account& camera, driver::SavedAccess<Access> access) {
    const auto to = std::make_shared<route>(camera, std::move(access));
    return [to](const Context& context) { return to->Dial(context); };
}

Dialer NetDialer(const Account& camera) {
    return NetDialer(camera, Access{camera.Addr(), camera.Password});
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
