/*
 * Gathers lines from any thread under one mutex and answers questions about them. Await asks Count
 * again and again, and the lock is free in between, so that other threads can log.
 */
#include "tests/kit/log.h"

#include <algorithm>
#include <utility>

#include "tests/kit/eventually.h"

namespace tarnwel::kit {

namespace {

std::string textOf(const std::vector<std::string>& lines) {
    std::string text;
    for (const auto& line : lines) text += line + '\n';
    return text;
}

}  // namespace

Logf Log::Print() {
    return [this](const std::string& line) {
        const MutexLock lock(mutex);
        lines.push_back(line);
    };
}

std::vector<std::string> Log::Lines() const {
    const MutexLock lock(mutex);
    return lines;
}

std::string Log::Last() const {
    const MutexLock lock(mutex);
    return lines.empty() ? "" : lines.back();
}

std::string Log::Text() const { return textOf(Lines()); }

std::string Log::Take() {
    const MutexLock lock(mutex);
    // Copying and clearing share one lock. So a line logged meanwhile comes either in this text or
    // in the next, and none is lost.
    return textOf(std::exchange(lines, {}));
}

size_t Log::Count(std::string_view part) const {
    // An empty `part` is found in every line, so it counts them all.
    const auto holds = [&](const std::string& line) { return line.find(part) != line.npos; };
    const MutexLock lock(mutex);
    return static_cast<size_t>(std::ranges::count_if(lines, holds));
}

bool Log::Await(std::string_view part, size_t count) const {
    return Eventually([&] { return Count(part) >= count; });
}

}  // namespace tarnwel::kit
