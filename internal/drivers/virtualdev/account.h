#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/group_commit.h"
#include "base/log.h"
#include "base/mutex.h"
#include "internal/driver/kit/saved.h"

namespace tarnwel::virtualdev {

// The kinds of device.
inline constexpr std::string_view Switch = "switch";
inline constexpr std::string_view Outlet = "outlet";

inline constexpr int64_t MaxSeconds = 86400;

// One saved device.
struct Account {
    std::string ID;  // Home identifies the device by it
    std::string Name;
    std::string Kind{Switch};
    int64_t Seconds = 0;  // the delay until it turns itself off; 0: it stays on

    Result<void> Validate() const;
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"virtual"};

struct State {
    bool On = false;
    std::optional<WallTime> OffAt;  // when its delay ends

    bool operator==(const State&) const = default;
};

// The file "virtual-state.json", which lists the devices that are on. Any thread may call it.
class States {
public:
    States(const std::string& folder, Logf logf);

    // Reads the states of these devices; the next save removes all others. A missing file is no
    // failure. After a failure all devices are off.
    Result<void> Load(const std::vector<Account>& accounts);

    State Of(const std::string& id) const;
    // Returns when the file is on the disk. Simultaneous changes share a write. A failure changes
    // nothing. The first one is logged, and the next success.
    Result<void> Save(const std::string& id, const State& state);

private:
    Result<void> write();

    const std::string path;
    const Logf logf;

    mutable Mutex mutex;
    std::map<std::string, State> on GUARDED_BY(mutex);  // the content of the file

    // Only `commit` uses these.
    std::map<std::string, State> next;  // the content to write
    bool failing = false;
    GroupCommit commit{[this] { return write(); }};
};

}  // namespace tarnwel::virtualdev
