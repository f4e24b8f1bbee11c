#include "internal/driver/kit/reconnect.h"

#include "base/wait.h"

namespace tarnwel::driver {

void Reconnect(const Context& context, const Backoff::Rule& rule,
               const std::function<void(const Error& why, Duration pause)>& failed,
               const std::function<Error(Backoff& pauses)>& session) {
    Backoff pauses(rule);
    while (!context.Ended()) {
        const auto began = context.Time().Now().Mono;
        const auto why = session(pauses);
        if (context.Ended()) return;
        const auto pause = pauses.Next(context.Time().Now().Mono - began);
        failed(why, pause);
        if (!Sleep(context, pause)) return;
    }
}

}  // namespace tarnwel::driver
