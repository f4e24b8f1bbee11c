#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/mutex.h"
#include "internal/helper/state.h"
#include "matter/device/state.h"
#include "matter/server/saved.h"
#include "matter/sigma/resumption.h"

namespace tarnwel {

// What changes while the server runs and is kept over a restart, the content of "state.json".
struct stateFile {
    device::State Device;
    uint16_t RebootCount = 0;
    std::vector<server::Saved> Subscriptions;
    std::vector<sigma::Resumption> Resumptions;
    std::optional<helper::State> Helper;
};
void Describe(json::Fields& fields, stateFile& state);

// An empty state when there is no file.
Result<stateFile> loadState(const std::string& path);
Result<void> saveState(const std::string& path, const stateFile& state);

// The state of the running server, which writes the file after each change. Any thread may call it.
class keptState {
public:
    keptState(std::string path, stateFile state, Logf logf);

    // A change that can't be written is logged, and written with the next one. `what` is logged
    // when it was saved; "" logs nothing.
    void Change(const std::string& what, const std::function<void(stateFile&)>& change);
    stateFile Now() const;

private:
    const std::string path;
    const Logf logf;

    mutable Mutex mutex;
    stateFile state GUARDED_BY(mutex);
};

}  // namespace tarnwel
