#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "base/late_work.h"
#include "internal/driver/kit/hold.h"

// For writes that Home gets an answer to before the device has heard of them.
namespace tarnwel::driver {

// Sends what Home asked for on a thread of its own, one wish after the other. Of those that come
// while one is on its way, only the last is sent.
//
// Home was told that the write succeeded, so the bridge's stop cancels nothing, but shortens the
// wait for an answer. The destructor waits until the last wish has been sent. Declare it after all
// that `send` uses.
template <class Wish>
class LatestWish {
public:
    using Send = std::function<void(const Context&, const Wish&)>;

    // The context of each `send` ends after `timeout`, or after two seconds once the bridge's `life`
    // is over. `name` is the thread's.
    LatestWish(const Context& life, std::string name, Duration timeout, Send send)
        : life(life),
          sending(life.Detached(), std::move(name),
                  [this, timeout, send = std::move(send)](const Context& context) {
                      const auto wish = take();
                      if (!wish) return;
                      Scope limited(context, timeout);
                      const EndHook atStop(this->life, [&] { limited.SetLimit(timeoutAtStop); });
                      send(limited, *wish);
                  }) {}
    ~LatestWish() { sending.Settle(); }

    // Never waits. Any thread may call it.
    void Set(Wish wish) {
        Make([&](bool) { return std::move(wish); });
    }
    // The same with what `wish` gives. It is told whether that replaces one that was never sent.
    template <class Function>
    void Make(Function wish) {
        const MutexLock lock(mutex);
        unsent = wish(unsent.has_value());
        sending.Set(Duration::zero());
    }

private:
    static constexpr Duration timeoutAtStop = std::chrono::seconds(2);

    std::optional<Wish> take() {
        const MutexLock lock(mutex);
        return std::exchange(unsent, std::nullopt);
    }

    const Context life;

    Mutex mutex;
    std::optional<Wish> unsent GUARDED_BY(mutex);

    LateWork sending;
};

// For errors of HeldWish's `send`: the device may have done it all the same.
inline constexpr ErrorKind ErrUnanswered{"no answer to a command"};

// A LatestWish for a held value: Home's writes are accepted at once, and what the device reports of
// the time before doesn't show. Declare it after the Hold and all that `send` uses.
class HeldWish {
public:
    using Send = std::function<Result<void>(const Context&, const hap::Value&)>;

    // A failure of `send` is for it to log. Then the reported value shows again: at once, or after
    // ErrUnanswered with the next report.
    HeldWish(Hold& held, const Context& life, std::string name, Duration timeout, Send send)
        : held(held),
          wishes(life, std::move(name), timeout,
                 [&held, send = std::move(send)](const Context& context, const wish& wanted) {
                     const auto sent = send(context, wanted.value);
                     if (sent) return;
                     Is(sent.error(), ErrUnanswered) ? held.Lose(wanted.write)
                                                     : held.Fail(wanted.write);
                 }) {}

    // Never waits. Any thread may call it, such as the characteristic's OnWrite.
    void Set(const hap::Value& value) {
        wishes.Make([&](bool replaces) -> wish {
            return {value, replaces ? held.Rewrite(value) : held.Write(value)};
        });
    }

private:
    struct wish {
        hap::Value value;
        uint64_t write;  // its number
    };

    Hold& held;
    LatestWish<wish> wishes;
};

// Shows the device's true state again after a write that was not passed on: a moment later, when
// Home has taken the answer to its write. Declare it after all that `show` uses.
class Restore {
public:
    // `show` runs on the timers' thread: it sets values and waits for nothing.
    Restore(Clock& clock, std::function<void()> show) : timer(clock, std::move(show)) {}

    void Soon() { timer.Set(std::chrono::milliseconds(100)); }

private:
    Timer timer;
};

}  // namespace tarnwel::driver
