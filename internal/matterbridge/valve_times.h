#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/log.h"
#include "base/mutex.h"
#include "base/result.h"
#include "base/saver.h"

namespace tarnwel::matterbridge {

// The valves that Matter controllers have opened for a limited time, and their ends. They are
// saved, since otherwise the water would keep flowing after a restart. Any thread may call it; no
// call waits for the disk.
class valveTimes {
public:
    struct opening {
        uint32_t seconds = 0;
        MonoTime end;
    };

    // If the file can't be read, it starts empty.
    valveTimes(const std::string& folder, Clock& clock, const Logf& logf);

    // The valve opens now for this time. Without a time it is closed, or stays open.
    void set(const std::string& key, std::optional<uint32_t> seconds);
    std::optional<opening> get(const std::string& key) const;

private:
    void load(const Logf& logf);
    Result<void> save();

    const std::string path;
    Clock& clock;

    mutable Mutex mutex;
    std::map<std::string, opening> openings GUARDED_BY(mutex);

    Saver saver;
};

}  // namespace tarnwel::matterbridge
