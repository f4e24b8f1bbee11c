#pragma once

#include <map>
#include <string>

#include "base/clock.h"
#include "base/error.h"
#include "base/log.h"
#include "base/outage.h"

namespace tarnwel::driver {

// Logs the changes of a connection that keeps failing, not every failure. Each cause is logged once
// until the connection works again, and at most once an hour. It says nothing during an outage of
// the whole cloud, which the health entry logs.
//
//     FailureLog log(clock, "lamp 10.0.0.7", logf);
//     log.Failed(why);  // "lamp 10.0.0.7: no answer"
//     log.Well();       // "lamp 10.0.0.7: answering again"
//
// The text of a cause must not contain values that change with every try, such as the next pause.
// For one thread at a time.
class FailureLog {
public:
    FailureLog(Clock& clock, std::string who, Logf logf, const Outage* outage = nullptr);

    void Failed(const Error& why);
    void Well();

private:
    Clock& clock;
    const std::string who;
    const Logf logf;
    const Outage* const outage;

    std::map<std::string, MonoTime> told;  // causes, and when they were logged
    MonoTime recovered = MonoTime::min();
    bool lastToldFailure = false;
};

}  // namespace tarnwel::driver
