#include "internal/driver/kit/sign_in_pause.h"

namespace tarnwel::driver {

Result<void> SignInPause::MayTry(MonoTime now) const {
    if (!last || now >= last->until) return {};
    return last->why;
}

// Always the same text, so that it is logged once.
Error SignInPause::Refused(const Error& why, MonoTime now) {
    last = {{why.Text() + "; sign in again, or it is tried less and less often", why},
            now + pauses.Next()};
    return last->why;
}

void SignInPause::End() {
    last.reset();
    pauses.Reset();
}

}  // namespace tarnwel::driver
