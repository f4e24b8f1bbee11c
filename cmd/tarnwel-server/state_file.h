#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/group_commit.h"
#include "base/log.h"
#include "base/mutex.h"
#include "base/saver.h"
#include "internal/helper/state.h"
#include "internal/snapshot/snapshot.h"
#include "matter/device/state.h"
#include "matter/server/saved.h"
#include "matter/sigma/fabric.h"

namespace tarnwel {

struct options;

// The names that a controller has given the node.
struct nodeLabels {
    std::string Name;
    std::string Location;
};

// The content of "state.json": state that changes while the server runs and survives a restart.
struct stateFile {
    device::State Device;
    std::optional<nodeLabels> Labels;
    uint16_t RebootCount = 0;
    uint64_t NextEvent = 0;  // the first event number of the next run
    std::vector<server::Saved> Subscriptions;
    std::vector<sigma::Resumption> Resumptions;
    std::optional<helper::State> Helper;
    std::map<std::string, int> Counts;  // of the helper's accessories in the last run, by option
    std::string ResetBy;                // the command line whose -reset has forgotten the homes
};
void Describe(json::Fields& fields, stateFile& state);

// Gives an empty state when there is no file.
Result<stateFile> loadState(const std::string& path);
// Adds advice for the person to the error.
Error damagedState(const Error& why);
Result<void> saveState(const std::string& path, const stateFile& state);

// Fails unless a start can read these files' "setup.json" and "state.json": without them there
// would be no page either, to restore another snapshot.
Result<void> checkSnapshot(const snapshot::Snapshot& files, Clock& clock);

// The number of events that a run may have. Beyond that, a next run whose clock fell back might use
// the same numbers again, and controllers would ignore its events.
constexpr uint64_t eventsOfRun = 1 << 20;

struct newRun {
    stateFile State;  // the first of the run, whose events begin at NextEvent - eventsOfRun
    bool ForgetsHomes = false;  // because of -reset, which each command line does only once
};
// Begins a run after the last state of the previous one.
newRun nextRun(stateFile last, const options& given, WallTime now);

// The running server's state and its file. Changes are written at once; callers that wait for the
// disk share one write. Any thread may call it.
class keptState {
public:
    keptState(Clock& clock, std::string path, stateFile state, Logf logf);

    // Changes the state and begins to write it, without waiting. `what` is logged after the write;
    // "" logs nothing.
    void Change(const std::string& what, const std::function<void(stateFile&)>& change);
    // Returns when all changes are on the disk, or the write has failed.
    void Flush();

    stateFile Now() const;
    std::string Failure() const;  // of the last write; "" if it succeeded

private:
    Result<void> write() EXCLUDES(mutex);

    const std::string path;
    const Logf logf;

    mutable Mutex mutex;
    stateFile state GUARDED_BY(mutex);
    bool unsaved GUARDED_BY(mutex) = true;
    std::string failure GUARDED_BY(mutex);
    std::vector<std::string> unreported GUARDED_BY(mutex);  // log these after the next write

    GroupCommit commit{[this] { return write(); }};
    Saver saver;
};

}  // namespace tarnwel
