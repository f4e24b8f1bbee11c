#include "internal/driver/kit/reconnect.h"

#include "base/wait.h"

namespace tarnwel::driver {

void Reconnect(const Context& context, const Backoff::Rule& rule,
               const std::function<void(const Result<void>&)>& report,
               const std::function<Error(Backoff& pauses)>& session) {
    Backoff pauses(rule);
    while (!context.Ended()) {
        const auto began = context.Time().Now().Mono;
        const auto why = session(pauses);
        if (context.Ended()) return;
        report(why);
        if (!Sleep(context, pauses.Next(context.Time().Now().Mono - began))) return;
    }
}

}  // namespace tarnwel::driver
