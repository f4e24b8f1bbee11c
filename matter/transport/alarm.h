#pragma once

#include <functional>
#include <map>
#include <optional>

#include "base/clock.h"

namespace tarnwel::transport {

class alarm;

// The alarms of an event loop, which calls `run` itself. So a stopped alarm never goes off, even if
// it was already due.
class alarms {
public:
    explicit alarms(Clock& clock) : clock(clock) {}

    std::optional<MonoTime> next() const;
    void run();  // runs the alarms that are due

private:
    friend class alarm;
    Clock& clock;
    std::multimap<MonoTime, alarm*> due;
};

// Calls a function once after some time. The function may destroy the alarm's owner, but only at
// the end of the event loop's step.
class alarm {
public:
    alarm(alarms& all, std::function<void()> ring) : all(all), ring(std::move(ring)) {}
    ~alarm() { stop(); }
    alarm(const alarm&) = delete;
    alarm& operator=(const alarm&) = delete;

    void set(Duration after);  // replaces an earlier setting
    void stop();

private:
    friend class alarms;
    alarms& all;
    const std::function<void()> ring;
    std::optional<std::multimap<MonoTime, alarm*>::iterator> place;
};

}  // namespace tarnwel::transport
