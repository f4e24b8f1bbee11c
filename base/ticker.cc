#include "base/ticker.h"

namespace tarnwel {

Ticker::Ticker(Clock& clock, Duration period)
    : clock(clock), period(period), next(clock.Now().Mono + period) {}

Result<Ticker::Reason> Ticker::Wait(const Context& context) {
    TRY(const bool wasWoken, woken.WaitFor(context, next - clock.Now().Mono));
    if (wasWoken) return Reason::Woken;
    const auto missed = (clock.Now().Mono - next) / period;
    next += (missed + 1) * period;
    return Reason::Tick;
}

void Ticker::Reset(Duration newPeriod) {
    period = newPeriod;
    next = clock.Now().Mono + period;
}

}  // namespace tarnwel
