#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/late_work.h"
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
// The error, with what the person can do about it.
Error damagedState(const Error& why);
Result<void> saveState(const std::string& path, const stateFile& state);

// How many events a run may have before a clock that fell back gives the next run their numbers
// again. Controllers would not listen to those.
constexpr uint64_t eventsOfRun = 1 << 20;

// The state with which a run begins, from that of the last one. Its events begin at
// NextEvent - eventsOfRun.
stateFile nextRun(stateFile last, bool reset, WallTime now);

// The state of the running server, and its file. What can't be written is logged and tried again
// every ten seconds, and by the destructor. Any thread may call it.
class keptState {
public:
    // `root` never ends.
    keptState(const Context& root, std::string path, stateFile state, Logf logf);
    ~keptState();

    // Note and Flush. `what` is logged when it was saved; "" logs nothing.
    void Change(const std::string& what, const std::function<void(stateFile&)>& change);
    // Changes it in memory, and never waits for the disk.
    void Note(const std::function<void(stateFile&)>& change);
    // Writes what was noted; true when that is on the disk. Within a timer it only sets that going.
    bool Flush();

    stateFile Now() const;

private:
    enum class report : uint8_t { Always, UnlessFailing };

    bool write(report failure) EXCLUDES(mutex);

    const std::string path;
    const Logf logf;

    Mutex writing;  // one write at a time, so that the last state is the one kept; before `mutex`
    bool failing GUARDED_BY(writing) = false;

    mutable Mutex mutex;
    stateFile state GUARDED_BY(mutex);
    bool unsaved GUARDED_BY(mutex) = false;

    LateWork later;
};

}  // namespace tarnwel
