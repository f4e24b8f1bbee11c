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

// What a controller calls the node.
struct nodeLabels {
    std::string Name;
    std::string Location;
};
void Describe(json::Fields& fields, nodeLabels& labels);

// What changes while the server runs and is kept over a restart, the content of "state.json".
struct stateFile {
    device::State Device;
    std::optional<nodeLabels> Labels;
    uint16_t RebootCount = 0;
    uint64_t NextEvent = 0;  // the least number of an event of the next run
    std::vector<server::Saved> Subscriptions;
    std::vector<sigma::Resumption> Resumptions;
    std::optional<helper::State> Helper;
};
void Describe(json::Fields& fields, stateFile& state);

// An empty state when there is no file.
Result<stateFile> loadState(const std::string& path);
Result<void> saveState(const std::string& path, const stateFile& state);

// How many events a run may have before a clock that fell back gives the next run their numbers
// again. Controllers would not listen to those.
constexpr uint64_t eventsOfRun = 1 << 20;

// The state with which a run begins, from that of the last one. Its events begin at
// NextEvent - eventsOfRun.
stateFile nextRun(stateFile last, bool reset, WallTime now);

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
