/*
 * Opens signed-in connections to one camera and decides who may use them when. A dialer is a
 * `route` bound to its Dial: it tries the saved address, then, for a battery camera, searches the
 * local networks. OnlyTo wraps a dialer in a check of the serial number. Sessions lets requests
 * through one at a time with `requests` and keeps at most one connection open for steering, which
 * `holding` guards and the timer `check` gives up when it is idle. Code that needs both turns
 * takes `requests` first.
 */
#include "internal/drivers/reolink/sessions.h"

#include <utility>

#include "base/text.h"
#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/saved_access.h"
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

// The way to one camera.
class route {
public:
    route(const Account& camera, driver::SavedAccess<Access> access,
          std::shared_ptr<const SetUpCount> setUps)
        : camera(camera), setUps(std::move(setUps)), access(std::move(access)) {}

    // Runs under `dialling`, so a waiting caller already sees the refusal that the one before it
    // met. Once the pause is over, `refusers` is emptied and its devices get another try. One
    // limit of 20 s covers both ways: for a battery camera, the known address may use 6 s to
    // connect and 5 s to sign in, which leaves about 9 s for the search.
    Result<ConnPtr> Dial(const Context& context) {
        TRY(const auto mine, dialling.Take(context));
        takeNewerAccess();
        if (refusals.MayTry(context.Time().Now().Mono)) refusers.clear();
        const Scope limited(context, dialTimeout);
        auto conn = atKnownAddress(limited);
        if (!conn && camera.HasBattery() && !limited.Ended()) conn = search(limited);
        if (conn) refusals.End();
        return conn;
    }

private:
    // A camera that was reset may have got its old password again. So each one that is set up ends
    // the pause.
    void takeNewerAccess() {
        const int count = setUps->Value;
        // This can't move into the condition below: after a successful Renew, `||` would skip the
        // exchange, and the old count would end some later pause for no reason.
        const bool another = std::exchange(knownSetUps, count) != count;
        if (access.Renew() || another) refusals.End();
    }

    Result<ConnPtr> atKnownAddress(const Context& context) {
        const auto address = access->Addr();
        if (address.IsNone()) return Error("reolink: no address saved for the camera");
        // Another device's refusal needn't keep us from a camera that is elsewhere.
        if (std::ranges::count(refusers, address) > 0) {
            // Dial has just emptied `refusers` if the pause was over, so an address that is still
            // listed normally gets the pause's error here.
            TRY(refusals.MayTry(context.Time().Now().Mono));
        }
        if (!camera.HasBattery()) {
            TRY(auto stream, net::ConnectTcp(context, {address, protocol::TcpPort}));
            return signIn(context, address, std::move(stream));
        }
        // Another device may have the address now, which is silent or refuses.
        TRY(auto stream, udp::DialUDP(Scope(context, knownAddressTimeout), address, camera.UID));
        return signIn(Scope(context, loginTimeout), address, std::move(stream));
    }

    // If it fails, returns why the last device that answered isn't the camera.
    Result<ConnPtr> search(const Context& context) {
        // Starts with the devices that refused the password. Each one found is added before its
        // sign-in, so the list for the next FindUDP already has it. The loop ends with a proven
        // camera or when FindUDP fails.
        auto strangers = refusers;
        // During a pause this is the pause's error, which then explains a search that finds
        // nobody. Otherwise it is a success at first, and FindUDP's own error is returned.
        auto why = refusals.MayTry(context.Time().Now().Mono);
        for (;;) {
            auto found = udp::FindUDP(context, net::LocalNetworks(), camera.UID, strangers);
            if (!found) return why ? found.error() : why.error();
            strangers.push_back(found->Address);
            auto conn = signInWithProof(Scope(context, loginTimeout), *std::move(found));
            if (conn) return conn;
            why = conn.error();
        }
    }

    // A stranger gets no logout: its known text would help him to forge an answer.
    Result<ConnPtr> signInWithProof(const Context& context, udp::Found found) {
        TRY(auto conn, signIn(context, found.Address, std::move(found.Stream)));
        TRY(const bool genuine, protocol::IsGenuine(context, *conn, camera.Serial));
        if (!genuine) return driver::ErrStranger;
        // Reached only after the proof, so a stranger's address is never saved.
        if (found.Address != access->Addr()) {
            access.Learn([&](Access& now) { now.Address = found.Address.Text(); });
        }
        return conn;
    }

    // Only a refused password counts for the pause; a timeout or broken connection is just
    // returned. The address is noted too, because devices elsewhere may still be tried during the
    // pause.
    Result<ConnPtr> signIn(const Context& context, const net::Address& address,
                           std::unique_ptr<Stream> stream) {
        auto conn = protocol::NewConn(std::move(stream));
        const auto outcome = conn->Login(context, access->Password);
        if (outcome) return conn;
        if (Is(outcome.error(), protocol::ErrPassword)) {
            refusers.push_back(address);
            refusals.Refused(outcome.error(), context.Time().Now().Mono);
        }
        return outcome.error();
    }

    const Account camera;
    const std::shared_ptr<const SetUpCount> setUps;

    Turns dialling;  // guards the following
    driver::SavedAccess<Access> access;
    // Reads the member, which is declared earlier and so is already initialized. Cameras set up
    // before this point end no pause.
    int knownSetUps = setUps->Value;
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
    // Declared after `Ctx`, so it is destroyed first. It captures `this`, so a joint must stay
    // where it was made.
    const EndHook hook;
};

// Tells whether to give up the held connection, after which Steer may repeat the request. A
// failure after the context ended proves nothing about the connection, and an answer such as
// ErrRefused shows that it still works.
bool brokeConnection(const Context& context, const Result<void>& outcome) {
    if (outcome || context.Ended()) return false;
    const auto& error = outcome.error();
    return !Is(error, errFinal) && !Is(error, protocol::ErrRefused) &&
           !Is(error, protocol::ErrCantTurn);
}

}  // namespace

Dialer NetDialer(const Account& camera, const driver::World& world) {
    const driver::SavedAccess<Access> access(world, Accounts, camera, &Account::DeviceKey,
                                             &Account::Access);
    // Copies of the returned function share this one route, and with it the turn, the pause and
    // the list of refusers.
    return std::bind_front(&route::Dial,
                           std::make_shared<route>(camera, access, world.Shared.Of<SetUpCount>()));
}

Dialer NetDialer(const Account& camera) {
    // Nobody else holds this count, so it never changes and ends no pause.
    return std::bind_front(&route::Dial, std::make_shared<route>(camera, camera.Access,
                                                                 std::make_shared<SetUpCount>()));
}

Dialer OnlyTo(const Account& camera, const driver::World& world, Dialer dial) {
    if (camera.HasBattery()) return dial;  // it answers only to its UID
    enum class telling : uint8_t { Unknown, Yes, Never };
    // Shared by all copies of the dialer. Unknown becomes Yes after the first version read, or
    // Never after a timeout within a live context. A failed dial turns Never back into Unknown;
    // Yes stays for good.
    const auto tells = std::make_shared<std::atomic<telling>>(telling::Unknown);
    return [=](const Context& context) -> Result<ConnPtr> {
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
        if (!version) return conn;
        const auto same = driver::CheckIdentity(camera.Serial, version->Serial);
        if (same) return conn;
        // Set up again, it may itself be saved with another serial number now.
        const auto saved = Kept(world, {.Serial = version->Serial});
        // Only a serial number that belongs to another saved camera is rejected. If cameras A and
        // B swapped addresses, A's dialer reads B's number, finds B's record with a different key,
        // and logs out.
        if (saved.Serial.empty() || saved.DeviceKey() == camera.DeviceKey()) return conn;
        (*conn)->Logout(context);
        return same.error();
    };
}

Result<void> WithCamera(const Context& context, const Dialer& dial, const Request& request) {
    TRY(const auto conn, dial(context));
    auto outcome = request(context, *conn);
    conn->Logout(context);
    return outcome;
}

// Keeps the original error as a cause beside errFinal, so that callers can still test for it.
Error Final(const Error& error) { return {error.Text(), error, Error(errFinal)}; }

// `this->life` is the member, not the parameter of the same name, so Close also ends the timer's
// context. `check` is declared last and thus destroyed before the connection and turns that it
// uses.
Sessions::Sessions(const Context& life, Dialer dial)
    : dial(std::move(dial)),
      life(life),
      check(this->life, "reolink hold", [this](const Context& context) { checkHeld(context); }) {}

// The temporary joint lives until the end of the full expression, so it covers the whole dialling.
Result<ConnPtr> Sessions::Dial(const Context& context) { return dial(joint(context, life).Ctx); }

Result<void> Sessions::Run(const Context& context, const Request& request) {
    const joint call(context, life);
    TRY(const auto mine, requests.Take(call.Ctx));
    if (life.Ended()) return life.Cause();  // `call` may not have noticed yet
    return WithCamera(call.Ctx, dial, request);
}

Result<void> Sessions::RunSettings(const Context& context, const Request& request) {
    // Checked before waiting for a turn, so the user gets the answer at once.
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
        // steerHeld resets `held` only if the connection broke. Then the request runs once more
        // below, on a new connection.
        if (held) return outcome;
    }
    if (keep == Keep::No) return WithCamera(call.Ctx, dial, request);
    TRY(held, dial(call.Ctx));
    // Needed only for a new connection: while one is held, checkHeld sets the timer again itself.
    check.Set(checkPeriod);
    return steerHeld(call.Ctx, keep, request);
}

Result<void> Sessions::steerHeld(const Context& context, Keep keep, const Request& request) {
    auto outcome = request(context, *held);
    if (brokeConnection(context, outcome)) hangUp(context);
    // Keep::No leaves the time alone, so such a request uses the held connection without
    // prolonging it.
    if (keep == Keep::Yes) lastKept = context.Time().Now().Mono;
    return outcome;
}

// The caller must have the `holding` turn, and `held` must not be null.
void Sessions::hangUp(const Context& context) {
    held->Logout(Scope(context, logoutTimeout));
    held.reset();
}

// If a steering request has the turn, it tries again 4 s later instead of waiting. With nothing
// held, it lets the timer rest until Steer sets it. After 60 s without a Keep::Yes request it
// hangs up without asking the camera anything.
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
    // Comes first, so that running calls end and give back `holding`. The wait then needs a
    // detached context, because `life` itself has ended. A second call, as from the destructor,
    // finds nothing held.
    life.Cancel();
    const auto holder = holding.Take(life.Detached());
    if (held) hangUp(life);
}

}  // namespace tarnwel::reolink
