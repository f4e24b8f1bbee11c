#pragma once

#include <functional>
#include <map>
#include <optional>

#include "base/clock.h"

namespace tarnwel::transport {

class alarm;

// The deadlines of the event loop, which runs what is due itself. So an alarm that was stopped
// never goes off, whatever time it was.
class alarms {
public:
    explicit alarms(Clock& clock) : clock(clock) {}

    std::optional<MonoTime> next() const;
    void run();  // those that are due

private:
    friend class alarm;
    Clock& clock;
    std::multimap<MonoTime, alarm*> due;
};

// Calls a function once after a while. The function may destroy the alarm's owner only at the end
// of the event loop's step.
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
