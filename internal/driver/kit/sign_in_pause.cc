#include "internal/driver/kit/sign_in_pause.h"

namespace tarnwel::driver {

// Always the same text, so that it is logged once.
Result<void> SignInPause::MayTry(MonoTime now) const {
    if (!last || now >= last->until) return {};
    return Error(last->why.Text() + "; sign in again, or it is tried less and less often",
                 last->why);
}

void SignInPause::Refused(const Error& why, MonoTime now) { last = {why, now + pauses.Next()}; }

void SignInPause::End() {
    last.reset();
    pauses.Reset();
}

}  // namespace tarnwel::driver
