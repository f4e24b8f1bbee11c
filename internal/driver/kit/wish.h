#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/late_work.h"
#include "internal/driver/kit/hold.h"
#include "platform/http/client.h"

namespace tarnwel::driver {

// `send` of a HeldWish fails with this when the device may have carried out the command all the
// same.
inline constexpr ErrorKind ErrUnanswered{"no answer to a command"};

// For writes that Home sees succeed before the device has heard of them: sends a held value on a
// thread of its own. Of the wishes that arrive while one is being sent, only the last is sent.
//
// Home was told that the write succeeded, so the bridge's stop doesn't cancel it, but shortens the
// wait for an answer. The destructor waits until the last wish has been sent. Declare it after the
// Hold and everything that `send` uses.
class HeldWish {
public:
    using Send = std::function<Result<void>(const Context&, const hap::Value&)>;
    using Failed = std::function<void(const hap::Value&, const Error&)>;

    // The context of each `send` ends after `timeout`, or two seconds after the end of the bridge's
    // `life`. What fails with http::ErrNotSent is tried again until then, or until the next wish.
    // Any other failure goes to `failed`, which logs it. Then the reported value shows again: at
    // once, or after ErrUnanswered with the next report. `name` is the thread's.
    HeldWish(Hold& held, const Context& life, std::string name, Duration timeout, Send send,
             Failed failed);
    ~HeldWish() { sending.Settle(); }

    // Never waits. Any thread may call it, such as the characteristic's OnWrite.
    void Set(const hap::Value& value);

private:
    struct wish {
        hap::Value value;
        uint64_t write;  // the number from Hold::Write
    };

    void carryOut(const Context& context);
    bool isReplacedWithin(const Context& context, Duration time);

    Hold& held;
    const Context life;
    const Duration timeout;
    const Send send;
    const Failed failed;

    Mutex mutex;
    Condition changed;
    std::optional<wish> unsent GUARDED_BY(mutex);

    LateWork sending;
};

}  // namespace tarnwel::driver
