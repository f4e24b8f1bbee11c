#include "internal/driver/kit/wish.h"

#include <utility>

namespace tarnwel::driver {
namespace {

constexpr Duration timeoutAtStop = std::chrono::seconds(2);
constexpr Duration pauseBetweenTries = std::chrono::seconds(2);

}  // namespace

HeldWish::HeldWish(Hold& held, const Context& life, std::string name, Duration timeout, Send send,
                   Failed failed)
    : held(held),
      life(life),
      timeout(timeout),
      send(std::move(send)),
      failed(std::move(failed)),
      sending(life.Detached(), std::move(name),
              [this](const Context& context) { carryOut(context); }) {}

void HeldWish::Set(const hap::Value& value) {
    const MutexLock lock(mutex);
    const auto replaced = std::exchange(unsent, wish{value, held.Write(value)});
    if (replaced) held.Fail(replaced->write);
    changed.NotifyAll();
    sending.Set(Duration::zero());
}

void HeldWish::carryOut(const Context& context) {
    MutexLock lock(mutex);
    const auto wanted = std::exchange(unsent, std::nullopt);
    lock.Unlock();
    if (!wanted) return;

    Scope limited(context, timeout);
    const EndHook atStop(life, [&] { limited.SetLimit(timeoutAtStop); });
    auto sent = send(limited, wanted->value);
    while (!sent && Is(sent.error(), http::ErrNotSent)) {
        if (isReplacedWithin(limited, pauseBetweenTries)) return held.Fail(wanted->write);
        if (limited.Ended()) break;
        sent = send(limited, wanted->value);
    }
    if (sent) return held.Sent(wanted->write);
    failed(wanted->value, sent.error());
    Is(sent.error(), ErrUnanswered) ? held.Lose(wanted->write) : held.Fail(wanted->write);
}

bool HeldWish::isReplacedWithin(const Context& context, Duration time) {
    const MutexLock lock(mutex);
    return changed.Wait(Scope(context, time), mutex,
                        [&]() REQUIRES(mutex) { return unsent.has_value(); });
}

}  // namespace tarnwel::driver
