#include "internal/driver/kit/renewal.h"

namespace tarnwel::driver {

// Lets the next caller in, also when the work throws.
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

}  // namespace tarnwel::driver
