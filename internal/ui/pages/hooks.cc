/*
 * Lets a post to a hook's address press a button, through a limiter that goes by client.
 */
#include "internal/ui/pages/hooks.h"

namespace tarnwel::ui::pages {

http::Response Hooks::Post(Visit& visit) {
    if (!config.CallHook) return http::NotFound();
    // CallHook checks the token and presses in one call, so a blocked client's right token presses
    // nothing.
    const auto verdict = guesses.Check(visit.Client(), [&] {
        return config.CallHook(visit.Request.PathValue("token")).has_value();
    });
    if (verdict.Passed) return {.Status = 204};
    if (!verdict.Blocked()) return http::NotFound();
    auto refusal = http::PlainText(429, "too many wrong addresses; try again later");
    refusal.Headers.Add("Retry-After", std::to_string(verdict.Seconds()));
    return refusal;
}

}  // namespace tarnwel::ui::pages
