#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "base/mutex.h"

namespace tarnwel::kit {

// Collects what is logged. Any thread may call it.
class Log {
public:
    Logf Print();  // pass this to the tested code; the log must outlive that

    std::vector<std::string> Lines() const;
    std::string Last() const;  // "" if there is none
    std::string Text() const;  // each line followed by a line feed
    std::string Take();        // the same, but also forgets them

    // The number of lines that contain this text.
    size_t Count(std::string_view part) const;
    bool Has(std::string_view part) const { return Count(part) > 0; }
    // Waits until other threads have logged that many. Gives false after kit::Patience.
    [[nodiscard]] bool Await(std::string_view part, size_t count = 1) const;

private:
    mutable Mutex mutex;
    std::vector<std::string> lines GUARDED_BY(mutex);
};

}  // namespace tarnwel::kit
