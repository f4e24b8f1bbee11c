#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/late_work.h"
#include "base/log.h"
#include "base/mutex.h"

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
    valveTimes(const std::string& folder, const Context& context, Logf logf);
    ~valveTimes() { saver.Settle(); }

    // The valve opens now for this time. Without a time it is closed, or stays open.
    void set(const std::string& key, std::optional<uint32_t> seconds);
    std::optional<opening> get(const std::string& key) const;

private:
    void load();
    void save();

    const std::string path;
    Clock& clock;
    const Logf logf;

    mutable Mutex mutex;
    std::map<std::string, opening> openings GUARDED_BY(mutex);

    LateWork saver;
};

}  // namespace tarnwel::matterbridge
