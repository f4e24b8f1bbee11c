#include "internal/driver/kit/failure_log.h"

#include <utility>

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel::driver {
namespace {

constexpr Duration forgetAfter = std::chrono::hours(1);
constexpr size_t maxCauses = 10;  // in case their texts always differ

}  // namespace

FailureLog::FailureLog(Clock& clock, std::string who, Logf logf)
    : clock(clock), who(std::move(who)), logf(std::move(logf)) {}

void FailureLog::Failed(const Error& why) {
    const auto cause = OneLine(why.Text());
    if (told.size() >= maxCauses || !told.emplace(cause, clock.Now().Mono).second) return;
    logf("{}: {}", who, cause);
    lastToldFailure = true;
}

void FailureLog::Well() {
    const auto now = clock.Now().Mono;
    std::erase_if(told, [&](const auto& cause) { return now - cause.second >= forgetAfter; });
    if (std::exchange(lastToldFailure, false)) logf(who + ": answering again");
}

}  // namespace tarnwel::driver
