#pragma once

#include <map>
#include <string>

#include "base/clock.h"
#include "base/error.h"
#include "base/log.h"

namespace tarnwel::driver {

// The log lines of a device or connection that fails again and again: one for each change. A cause
// is told once until all is well, and one that comes and goes at most once an hour.
//
//     FailureLog log(clock, "lamp 10.0.0.7", logf);
//     log.Failed(why);  // "lamp 10.0.0.7: no answer"
//     log.Well();       // "lamp 10.0.0.7: answering again"
//
// A cause's text must not tell what changes with every try, such as the next pause. For one thread
// at a time.
class FailureLog {
public:
    FailureLog(Clock& clock, std::string who, Logf logf);

    void Failed(const Error& why);
    void Well();

private:
    Clock& clock;
    const std::string who;
    const Logf logf;

    std::map<std::string, MonoTime> told;  // causes, and when
    bool lastToldFailure = false;
};

}  // namespace tarnwel::driver
