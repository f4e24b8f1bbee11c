#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/group_commit.h"
#include "base/mutex.h"
#include "base/result.h"
#include "internal/drivers/virtualdev/account.h"

namespace tarnwel::virtualdev {

struct State {
    bool On = false;
    std::optional<WallTime> OffAt;  // when its delay ends

    bool operator==(const State&) const = default;
};

// The file "virtual-state.json", which lists the devices that are on. Any thread may call it.
class States {
public:
    explicit States(const std::string& folder);

    // Keeps what the file says of these devices; the others go with the next save. No file is no
    // failure, and after a failure all are off.
    Result<void> Load(const std::vector<Account>& accounts);

    State Of(const std::string& id) const;
    // Returns when the file is on the disk; devices that change at once share a write. After a
    // failure nothing has changed.
    Result<void> Save(const std::string& id, const State& state);

private:
    Result<void> write();

    const std::string path;

    mutable Mutex mutex;
    std::map<std::string, State> on GUARDED_BY(mutex);  // as the file says

    std::map<std::string, State> next;  // to be written; only `commit` works on it
    GroupCommit commit{[this] { return write(); }};
};

}  // namespace tarnwel::virtualdev
