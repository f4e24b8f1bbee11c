#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/log.h"
#include "base/mutex.h"
#include "base/result.h"
#include "base/saver.h"

namespace tarnwel::matterbridge {

// What Matter controllers have started for a limited time: open valves, lights that are on, fades.
// The ends are saved, since otherwise water would keep flowing after a restart. Any thread may call
// it; no call waits for the disk.
class timeLimits {
public:
    struct limit {
        uint32_t seconds = 0;  // the whole time
        MonoTime end;
        uint8_t level = 0;  // that a fade ends with
    };

    // If the file can't be read, it starts empty.
    timeLimits(const std::string& folder, Clock& clock, const Logf& logf);

    // The time begins now. Without one there is no end, or it is done.
    void set(const std::string& key, std::optional<uint32_t> seconds, uint8_t level = 0);
    // The device is told to end it. If the time is up, and it goes on, it is up again in a minute.
    void tryAgain(const std::string& key);
    std::optional<limit> get(const std::string& key) const;

private:
    Result<void> save();

    const std::string path;
    Clock& clock;

    mutable Mutex mutex;
    std::map<std::string, limit> limits GUARDED_BY(mutex);

    Saver saver;
};

}  // namespace tarnwel::matterbridge
