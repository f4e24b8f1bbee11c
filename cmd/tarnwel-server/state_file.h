#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/group_commit.h"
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
    std::map<std::string, int> Counts;  // of the helper's accessories in the last run, by option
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

// The state of the running server, and its file, which is written at once. Whoever waits for the
// disk shares one write with all others. What can't be written is logged and tried again every ten
// seconds, and by the destructor. Any thread may call it.
class keptState {
public:
    // `root` never ends.
    keptState(const Context& root, std::string path, stateFile state, Logf logf);
    ~keptState();

    // Changes it and has it written soon, without waiting for that. `what` is logged when it was
    // saved; "" logs nothing.
    void Change(const std::string& what, const std::function<void(stateFile&)>& change);
    // Changes it in memory only, for somebody who calls Flush next.
    void Note(const std::function<void(stateFile&)>& change);
    // Returns when what was noted is on the disk, or can't be written now. Within a timer it only
    // sets that going, and within a controller's request it leaves it to the answer.
    void Flush();

    stateFile Now() const;
    std::string Failure() const;  // of the last write; "" when it succeeded

private:
    Result<void> write() EXCLUDES(mutex);

    const std::string path;
    const Logf logf;

    mutable Mutex mutex;
    stateFile state GUARDED_BY(mutex);
    bool unsaved GUARDED_BY(mutex) = true;
    std::string failure GUARDED_BY(mutex);
    std::vector<std::string> unreported GUARDED_BY(mutex);  // what to log when it was saved

    GroupCommit commit{[this] { return write(); }};
    LateWork later;
};

}  // namespace tarnwel
