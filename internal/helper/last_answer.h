#pragma once

#include <optional>

#include "base/clock.h"

namespace tarnwel::helper {

// Decides how long a contact keeps its last answer after a restart of the program. At first the
// program doesn't know all values, or the time. If the contact showed "no" until then, each restart
// would run the home's rules again.
class lastAnswer {
public:
    explicit lastAnswer(Duration longest = std::chrono::hours(2)) : longest(longest) {}

    // Call it for each new answer. The last one stands until a new one is known.
    void Update(bool known, MonoTime now) {
        if (!since) since = now;
        over = over || known || now - *since >= longest;
    }
    bool Stands() const { return !over; }

private:
    Duration longest;
    std::optional<MonoTime> since;
    bool over = false;
};

}  // namespace tarnwel::helper
