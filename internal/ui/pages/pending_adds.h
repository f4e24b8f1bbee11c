#pragma once

#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "base/mutex.h"
#include "internal/cards/integration.h"

namespace tarnwel::ui::pages {

// Where a person is within the steps of a card.
struct PendingAdd {
    std::string Card;         // its ID
    int Step = 0;             // how many have succeeded
    cards::Carried Carried;   // may hold passwords
    cards::StepResult Shown;  // what the current step asks
};

// The flows that wait for their next step. A timer removes each after ten minutes. When there are
// more than 16, the oldest goes.
//
// Any thread may call it.
class PendingAdds {
public:
    explicit PendingAdds(Clock& clock);

    std::string Put(PendingAdd flow);                        // returns its token,
    std::optional<PendingAdd> Take(std::string_view token);  // which works once
    void Clear();

private:
    struct entry {
        std::string Token;
        MonoTime Expires;
        PendingAdd Flow;
    };

    void dropExpired() REQUIRES(mutex);

    Clock& clock;
    Mutex mutex;
    std::deque<entry> entries GUARDED_BY(mutex);  // the oldest first
    Timer expiry;
};

}  // namespace tarnwel::ui::pages
