#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/mutex.h"

namespace tarnwel::ui {

struct Line {
    uint64_t Seq = 0;  // from 1 at the start of the program; never reused
    std::string Text;  // at most 4096 octets, as they came
    WallTime At;       // when its line end arrived

    bool Problem() const;  // whether it mentions an error
};

// The program's latest log lines, for the web page. Any thread may call it.
class Logs {
public:
    // `clock` must outlive it; `room` is at least 1.
    Logs(size_t room, Clock& clock);

    // Takes octets as the logger writes them, in pieces of any size.
    void Write(std::string_view octets);

    struct Found {
        std::vector<Line> Lines;  // oldest first
        uint64_t Last = 0;        // the newest line's number, even if that line doesn't match
    };
    // The lines after the number `after` that are wanted; without `isWanted`, all are. At most the
    // newest `max`; 0 means all.
    using Filter = std::function<bool(const Line&)>;
    Found Since(uint64_t after, const Filter& isWanted = {}, size_t max = 0) const;

private:
    void add(std::string_view text) REQUIRES(mutex);

    const size_t room;
    Clock& clock;

    mutable Mutex mutex;
    std::vector<Line> lines GUARDED_BY(mutex);  // a ring once it is full
    size_t oldest GUARDED_BY(mutex) = 0;
    uint64_t next GUARDED_BY(mutex) = 1;
    std::string partial GUARDED_BY(mutex);  // a line whose end hasn't arrived yet
};

}  // namespace tarnwel::ui
