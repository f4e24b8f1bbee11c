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
    Logf Print();  // for what is tested; the log must outlive that

    std::vector<std::string> Lines() const;
    std::string Last() const;  // "" when there is none
    std::string Text() const;  // each line with a line feed behind it
    std::string Take();        // the same, and it forgets them

    // Of the lines that hold this text.
    size_t Count(std::string_view part) const;
    bool Has(std::string_view part) const { return Count(part) > 0; }
    // Waits for another thread to log so many; false when the patience runs out.
    [[nodiscard]] bool Await(std::string_view part, size_t count = 1) const;

private:
    mutable Mutex mutex;
    std::vector<std::string> lines GUARDED_BY(mutex);
};

}  // namespace tarnwel::kit
