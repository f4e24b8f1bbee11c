#include "base/log.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <ctime>
#include <memory>
#include <utility>

#include "base/text.h"

namespace tarnwel {
namespace {

// A name from outside could forge a line, or control the terminal that shows it.
std::string withoutControls(std::string_view text) {
    std::string plain;
    while (!text.empty()) {
        const auto character = takeCharacter(text).octets;
        const bool endsLine = character == "\u2028" || character == "\u2029";
        plain += endsLine || HasControl(character) ? " " : character;
    }
    return plain;
}

}  // namespace

Logger::Logger(Clock& clock, std::vector<Sink> sinks) : clock(clock), sinks(std::move(sinks)) {}

void Logger::Log(std::string_view line) {
    const std::time_t now = std::chrono::system_clock::to_time_t(
        std::chrono::time_point_cast<std::chrono::system_clock::duration>(clock.Now().Wall));
    std::tm local{};
    localtime_r(&now, &local);
    char stamp[32];
    std::string whole(stamp, std::strftime(stamp, sizeof stamp, "%Y/%m/%d %H:%M:%S ", &local));
    whole += withoutControls(line.substr(0, line.find_last_not_of('\n') + 1));
    whole += '\n';
    const MutexLock lock(mutex);
    for (const auto& sink : sinks) sink(whole);
}

Logf Logger::Print() {
    return [this](const std::string& line) { Log(line); };
}

Logger::Sink ToDescriptor(int descriptor) {
    return [descriptor](std::string_view octets) {
        while (!octets.empty()) {
            const auto written = write(descriptor, octets.data(), octets.size());
            if (written < 0 && errno == EINTR) continue;
            if (written <= 0) return;
            octets.remove_prefix(static_cast<size_t>(written));
        }
    };
}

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
