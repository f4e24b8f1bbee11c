#include "internal/drivers/reolink/sessions.h"

#include <utility>

#include "internal/drivers/reolink/protocol/steering.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;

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
