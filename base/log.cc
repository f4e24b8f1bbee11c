#include "base/log.h"

#include <unistd.h>

#include <cerrno>
#include <ctime>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel {
namespace {

// A name from outside could forge a line, or control the terminal that shows it.
std::string withoutControls(std::string_view text) {
    std::string plain;
    while (!text.empty()) {
        const auto character = FirstCharacters(text, 1);
        const bool endsLine = character == "\u2028" || character == "\u2029";
        plain += endsLine || HasControl(character) ? " " : character;
        text.remove_prefix(character.size());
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

}  // namespace tarnwel
