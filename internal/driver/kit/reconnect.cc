/*
 * Runs sessions one after another, with pauses that `pauses` carries over from one to the next.
 */
#include "internal/driver/kit/reconnect.h"

namespace tarnwel::driver {

void Reconnect(const Context& context, const Backoff::Rule& rule,
               const std::function<void(const Error& why)>& failed,
               const std::function<Error(Backoff& pauses)>& session, Outage* outage) {
    // Stands in when the caller has none, so the loop needs no second way to pause.
    Outage unknown;
    if (outage == nullptr) outage = &unknown;
    Backoff pauses(rule);
    while (!context.Ended()) {
        const auto began = context.Time().Now().Mono;
        const auto why = session(pauses);
        if (context.Ended()) return;
        failed(why);
        if (!outage->Pause(context, pauses, began)) return;
    }
}

}  // namespace tarnwel::driver
