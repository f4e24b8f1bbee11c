#include "internal/driver/kit/sign_in_pause.h"

namespace tarnwel::driver {

Result<void> SignInPause::MayTry(MonoTime now) const {
    if (!last || now >= last->until) return {};
    return last->why;
}

void SignInPause::Refused(const Error& why, MonoTime now) { last = {why, now + pauses.Next()}; }

void SignInPause::End() {
    last.reset();
    pauses.Reset();
}

}  // namespace tarnwel::driver
