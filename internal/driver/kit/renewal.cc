#include "internal/driver/kit/renewal.h"

namespace tarnwel::driver {
namespace {

constexpr Duration graceAfterCaller = std::chrono::seconds(3);
constexpr Duration graceAfterLife = std::chrono::seconds(1);

}  // namespace

// Lets the next caller in, also if the work throws.
class Renewal::turn {
public:
    explicit turn(Renewal& owner) : owner(owner) {}
    turn(const turn&) = delete;
    turn& operator=(const turn&) = delete;
    ~turn() {
        const MutexLock lock(owner.mutex);
        owner.taken = false;
        owner.released.NotifyAll();
    }

private:
    Renewal& owner;
};

Result<void> Renewal::Alone(const Context& context, const std::function<Result<void>()>& work) {
    {
        const MutexLock lock(mutex);
        if (!released.Wait(context, mutex, [&]() REQUIRES(mutex) { return !taken; })) {
            return context.Cause();
        }
        taken = true;
    }
    const turn ours(*this);
    return work();
}

Grace::Grace(const Context& caller, const Context& life)
    : afterLife(caller.Detached()),
      lifeEnded(life, [this, life] { afterLife.SetLimit(graceAfterLife, life.Cause()); }),
      callerLeft(caller,
                 [this, caller] { afterCaller.SetLimit(graceAfterCaller, caller.Cause()); }) {
    if (life.Ended()) afterCaller.Cancel(life.Cause());
    if (caller.Ended()) afterCaller.Cancel(caller.Cause());
}

}  // namespace tarnwel::driver
