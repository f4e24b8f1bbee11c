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
    std::optional<Error> Err;  // the last check's error
};

// Checks for a newer release regularly and keeps the result. Any thread may call it.
class Checker {
public:
    struct Options {
        std::string Current;
        Duration Every = std::chrono::hours(24);         // above zero
        std::function<bool()> On = [] { return true; };  // whether Run may check now
        tarnwel::Logf Logf = [](const std::string&) {};
    };

    Checker(Client client, Options options);

    CheckState State() const;
    // Checks now, for up to 30 s.
    CheckState Check(const Context& context);
    // Checks after `first` and then regularly, until the context ends.
    void Run(const Context& context, Duration first);

private:
    const Client client;
    const Options options;

    mutable Mutex mutex;
    std::string latest GUARDED_BY(mutex);  // kept when a later check fails
    WallTime checked GUARDED_BY(mutex);
    std::optional<Error> error GUARDED_BY(mutex);
    std::string lastLogged GUARDED_BY(mutex);
};

}  // namespace tarnwel::update
