/*
 * Turns a stream of octets into numbered lines and keeps the latest in a ring. Write gathers
 * octets in partial until a line end comes; then add stores the line, over the oldest one once the
 * ring is full. Since walks the ring backwards from the newest line. One mutex guards all of this.
 */
#include "internal/ui/logs.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::ui {

namespace {

constexpr size_t maxSize = 4096;

}  // namespace

bool Line::Problem() const {
    constexpr std::string_view words[] = {"error",    "fail",  "can't",     "cannot",
                                          "couldn't", "refus", "timed out", "timeout",
                                          "wrong",    "panic", "denied",    "unreachable"};
    // The words must be lower case. They match inside longer ones: "refus" finds "refused" and
    // "refusal".
    const std::string text = LowerCase(Text);
    return std::any_of(std::begin(words), std::end(words),
                       [&](std::string_view word) { return text.find(word) != text.npos; });
}

Logs::Logs(size_t room, Clock& clock) : room(std::max<size_t>(room, 1)), clock(clock) {
    lines.reserve(this->room);
}

void Logs::Write(std::string_view octets) {
    const MutexLock lock(mutex);
    while (!octets.empty()) {
        const size_t end = octets.find('\n');
        // partial never grows past maxSize, so the subtraction can't wrap. The rest of a long line
        // is dropped, up to its line end.
        partial += octets.substr(0, std::min(end, maxSize - partial.size()));
        if (end == octets.npos) return;
        add(partial);
        partial.clear();
        octets.remove_prefix(end + 1);
    }
}

void Logs::add(std::string_view text) {
    while (text.ends_with('\r')) text.remove_suffix(1);
    Line line{next++, std::string(text), clock.Now().Wall};
    if (lines.size() < room) {
        lines.push_back(std::move(line));
    } else {
        lines[oldest] = std::move(line);
        oldest = (oldest + 1) % room;
    }
}

Logs::Found Logs::Since(uint64_t after, const Filter& isWanted, size_t max) const {
    const MutexLock lock(mutex);
    Found found{{}, next - 1};
    // Starts with the newest, so that only the requested lines are copied.
    for (size_t i = lines.size(); i-- > 0;) {
        const Line& line = lines[(oldest + i) % lines.size()];
        // Numbers only fall from here on, so the first one that is too old ends the search.
        if (line.Seq <= after || (max > 0 && found.Lines.size() == max)) break;
        if (!isWanted || isWanted(line)) found.Lines.push_back(line);
    }
    std::reverse(found.Lines.begin(), found.Lines.end());
    return found;
}

}  // namespace tarnwel::ui
