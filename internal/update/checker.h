#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "base/log.h"
#include "base/mutex.h"
#include "internal/update/client.h"

namespace tarnwel::update {

struct CheckState {
    std::string Current;
    std::string Latest;        // "" before the first answer
    bool Newer = false;        // whether Latest is newer than Current
    WallTime Checked;          // WallTime{} before the first check
    std::optional<Error> Err;  // of the last check
};

// Looks for a newer release from time to time and remembers the answer. Any thread may call it.
class Checker {
public:
    struct Options {
        std::string Current;
        Duration Every = std::chrono::hours(24);         // above zero
        std::function<bool()> On = [] { return true; };  // whether Run is to look now
        tarnwel::Logf Logf = [](const std::string&) {};
    };

    Checker(Client client, Options options);

    CheckState State() const;
    // Looks now, for 30 s at most.
    CheckState Check(const Context& context);
    // Looks after `first`, and then again and again until the context ends.
    void Run(const Context& context, Duration first);

private:
    const Client client;
    const Options options;

    mutable Mutex mutex;
    std::string latest GUARDED_BY(mutex);  // stays when a later check fails
    WallTime checked GUARDED_BY(mutex);
    std::optional<Error> error GUARDED_BY(mutex);
    std::string told GUARDED_BY(mutex);  // the last newer version that was logged
};

}  // namespace tarnwel::update
