#include "base/log_limit.h"

#include <atomic>
#include <memory>
#include <utility>

#include "base/mutex.h"

namespace tarnwel {

namespace {

constexpr int maxLines = 20;
constexpr auto interval = std::chrono::minutes(1);

struct usage {
    Mutex mutex;
    MonoTime end GUARDED_BY(mutex);  // when the current minute ends
    int lines GUARDED_BY(mutex) = 0;
};

}  // namespace

Logf LimitLog(Clock& clock, Logf logf) {
    return [&clock, logf = std::move(logf), used = std::make_shared<usage>()](const auto& line) {
        const auto now = clock.Now().Mono;
        int number = 0;
        {
            const MutexLock lock(used->mutex);
            if (now >= used->end) {
                used->end = now + interval;
                used->lines = 0;
            }
            number = ++used->lines;
        }
        if (number <= maxLines) logf(line);
        if (number == maxLines + 1) logf("more lines like these are left out for a minute");
    };
}

Logf LogHourly(Clock& clock, Logf logf) {
    const auto next = std::make_shared<std::atomic<MonoTime>>(MonoTime::min());
    return [&clock, logf = std::move(logf), next](const auto& line) {
        const auto now = clock.Now().Mono;
        auto due = next->load();
        if (now < due || !next->compare_exchange_strong(due, now + std::chrono::hours(1))) return;
        logf(line);
    };
}

}  // namespace tarnwel
