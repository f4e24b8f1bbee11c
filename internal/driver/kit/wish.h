#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "base/late_work.h"
#include "base/wait.h"
#include "internal/driver/kit/hold.h"
#include "platform/http/client.h"

// For writes that Home sees succeed before the device has heard of them.
namespace tarnwel::driver {

// Sends Home's wishes to a device on its own thread, one after the other. Of the wishes that arrive
// while one is being sent, only the last is sent.
//
// Home was told that the write succeeded, so the bridge's stop doesn't cancel it, but shortens the
// wait for an answer. The destructor waits until the last wish has been sent. Declare it after
// everything that `send` uses.
template <class Wish>
class LatestWish {
public:
    using Send = std::function<void(const Context&, const Wish&)>;

    // The context of each `send` ends after `timeout`, or two seconds after the end of the bridge's
    // `life`. `name` is the thread's.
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
    // The same with the result of `wish`, whose argument says whether it replaces one that was
    // never sent.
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

// `send` of a HeldWish fails with this when the device may have carried out the command all the
// same.
inline constexpr ErrorKind ErrUnanswered{"no answer to a command"};

// A LatestWish for a held value: Home's writes succeed at once, and older values that the device
// still reports don't show. Declare it after the Hold and everything that `send` uses.
class HeldWish {
public:
    using Send = std::function<Result<void>(const Context&, const hap::Value&)>;
    using Failed = std::function<void(const hap::Value&, const Error&)>;

    // What fails with http::ErrNotSent is tried again, until the timeout or the next wish. Any other
    // failure goes to `failed`, which logs it. Then the reported value shows again: at once, or
    // after ErrUnanswered with the next report.
    HeldWish(Hold& held, const Context& life, std::string name, Duration timeout, Send send,
             Failed failed)
        : held(held),
          wishes(life, std::move(name), timeout,
                 [&held, send = std::move(send), failed = std::move(failed)](const Context& context,
                                                                             const wish& wanted) {
                     auto sent = send(context, wanted.value);
                     while (!sent && Is(sent.error(), http::ErrNotSent) &&
                            Sleep(context, pauseBetweenTries)) {
                         if (!held.IsLatest(wanted.write)) return;
                         sent = send(context, wanted.value);
                     }
                     if (sent) return;
                     failed(wanted.value, sent.error());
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
    static constexpr Duration pauseBetweenTries = std::chrono::seconds(2);

    struct wish {
        hap::Value value;
        uint64_t write;  // the number from Hold::Write
    };

    Hold& held;
    LatestWish<wish> wishes;
};

// Shows the device's true state again after a write that was not passed on. That happens a moment
// later, when Home has processed the answer to its write. Declare it after everything that `show`
// uses.
class Restore {
public:
    // `show` runs on the timers' thread: it must only set values, and never wait.
    Restore(Clock& clock, std::function<void()> show) : timer(clock, std::move(show)) {}

    void Soon() { timer.Set(std::chrono::milliseconds(100)); }

private:
    Timer timer;
};

}  // namespace tarnwel::driver
