#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/late_work.h"
#include "base/log.h"
#include "base/mutex.h"

namespace tarnwel::matterbridge {

// How long the valves stay open that Matter controllers have opened for a time. It is saved, since
// the water would flow on after a restart. Any thread may call it; nobody waits for the disk.
class valveTimes {
public:
    struct opening {
        uint32_t seconds = 0;
        MonoTime end;
    };

    // After a failure to read the file it begins empty.
    valveTimes(const std::string& folder, const Context& context, Logf logf);
    ~valveTimes() { saver.Settle(); }

    // An opening that begins now; none: the valve is closed, or stays open.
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
