/*
 * Decides which failures of a connection get a line in the log. `told` holds when each cause was
 * last logged and `recovered` when the connection last worked, and Failed compares the two.
 */
#include "internal/driver/kit/failure_log.h"

#include <utility>

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel::driver {
namespace {

constexpr Duration quietTime = std::chrono::hours(1);  // about a cause that comes and goes
constexpr size_t maxCauses = 10;                       // in case their texts always differ

}  // namespace

FailureLog::FailureLog(Clock& clock, std::string who, Logf logf, const Outage* outage)
    : clock(clock), who(std::move(who)), logf(std::move(logf)), outage(outage) {}

void FailureLog::Failed(const Error& why) {
    if (outage != nullptr && outage->Lasts()) return;
    const auto cause = OneLine(why.Text());
    const auto now = clock.Now().Mono;
    const auto earlier = told.find(cause);
    // A cause logged at 0:00, with a success at 0:01, stays quiet until 1:00; without the success,
    // 1:00 would be quiet too. A new cause is dropped while ten are remembered.
    if (earlier == told.end() ? told.size() >= maxCauses
                              : earlier->second > recovered || now - earlier->second < quietTime) {
        return;
    }
    told[cause] = now;
    logf("{}: {}", who, cause);
    lastToldFailure = true;
}

void FailureLog::Well() {
    recovered = clock.Now().Mono;
    // An hour old and followed by a success, these may be logged again, so they only take up room.
    std::erase_if(told, [&](const auto& cause) { return recovered - cause.second >= quietTime; });
    if (std::exchange(lastToldFailure, false)) logf(who + ": answering again");
}

}  // namespace tarnwel::driver
