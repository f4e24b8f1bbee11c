/*
 * Runs a device's polls one after another on the caller's thread, with a ticker that sets the
 * pauses between them.
 */
#include "internal/driver/kit/poll.h"

namespace tarnwel::driver {

Poller::Poller(Clock& clock, Duration period, Duration settle)
    : period(period), settle(settle), ticker(clock, period) {}

void Poller::Run(const Context& context, const Report& report,
                 const std::function<Result<void>(const Context&)>& poll) {
    ticker.Reset(period);
    while (!context.Ended()) {
        const auto outcome = poll(context);
        if (context.Ended()) return;
        if (report) report(outcome);

        const auto reason = ticker.Wait(context);
        if (!reason) return;
        // Only a wake-up is followed by the pause; a regular tick polls at once.
        const bool settling = *reason == Ticker::Reason::Woken && settle > Duration::zero();
        if (settling && !Sleep(context, settle)) return;
    }
}

}  // namespace tarnwel::driver
