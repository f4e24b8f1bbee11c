#include "internal/snapshot/restore.h"

#include "base/text.h"
#include "internal/snapshot/numbers.h"
#include "internal/snapshot/state_folder.h"

namespace tarnwel::snapshot {

namespace {

// The staged snapshot. These markers show the progress of the restore:
//
//     .ready    everything is staged: the next start restores it
//     .moving   the earlier backup is gone; live files move into the new one
//     .moved    they have; the staged files are put in place
const std::string staged = "restore";
const std::string ready = "restore/.ready";
const std::string moving = "restore/.moving";
const std::string moved = "restore/.moved";
const std::string backup = "before-restore";
// To be deleted: the former "restore", or a trial copy.
const std::string discarded = ".restore-complete";

std::string parentOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == path.npos ? "" : path.substr(0, slash);
}

Result<void> writePrivate(const files::Folder& state, const std::string& path, ByteView content) {
    TRY(inspect(state, path));
    const auto folder = parentOf(path);
    if (!folder.empty()) TRY(state.MakeFolders(folder));
    return state.Write(path, content);
}

// Records the progress, and flushes everything before it to the disk.
Result<void> mark(const files::Folder& state, const std::string& marker) {
    TRY(state.Flush());
    TRY(writePrivate(state, marker, {}));
    return state.Flush();
}

Result<void> removeTree(const files::Folder& state, const std::string& path) {
    TRY(inspect(state, path));
    return state.RemoveTree(path);
}

Result<void> checkDestinations(const files::Folder& state, const Snapshot& snapshot) {
    for (const auto& [path, content] : snapshot.Files) {
        TRY(const auto entry, inspect(state, path));
        if (entry && entry->What != files::Kind::File) {
            return Error("snapshot destination is not a file");
        }
    }
    return {};
}

Result<bool> begun(const files::Folder& state) {
    for (const auto marker : markers) {
        if (marker == ".ready") continue;
        TRY(const bool found, regular(state, beneath(staged, marker)));
        if (found) return true;
    }
    return false;
}

Result<void> moveAside(const files::Folder& state, const std::vector<std::string>& live) {
    TRY(state.MakeFolders(backup));
    for (const auto& path : live) {
        const auto to = beneath(backup, path);
        TRY(const auto taken, inspect(state, to));
        if (taken) return Error("restore backup conflicts with a live file");
        TRY(state.MakeFolders(parentOf(to)));
        TRY(state.Rename(path, to));
    }
    return {};
}

// Whether the snapshot is of the helper that runs here.
bool isOfThisHelper(const files::Folder& state, const Snapshot& snapshot) {
    const std::string identity = "setup.json";
    for (const auto& path : {identity, beneath(backup, identity)}) {  // it may have moved
        const auto own = state.Read(path, maxOctets);
        if (own) return *own == snapshot.Files.at(identity);
    }
    return false;
}

// The live files that the snapshot replaces. Snapshots leave out what would soon be old, such as
// whether a door is open. That stays, but another helper's devices mustn't get it.
Result<std::vector<std::string>> replacedFiles(const files::Folder& state,
                                               const Snapshot& snapshot) {
    TRY(auto live, inventory(state, "", Reading::Live));
    if (isOfThisHelper(state, snapshot)) return live;
    for (const std::string path : {"bridge/last-values", "bridge/matter-valves"}) {
        TRY(const bool found, regular(state, path));
        if (found) live.push_back(path);
    }
    return live;
}

// The replaced files, except unreadable ones: a damaged disk may be the reason for the restore.
Result<std::map<std::string, Bytes>> replacedNumbers(const files::Folder& state) {
    TRY(const auto all, inventory(state, backup, Reading::Live));
    std::map<std::string, Bytes> replaced;
    for (const auto& path : all) {
        if (!holdsNumbers(path)) continue;
        if (auto file = state.Read(beneath(backup, path), maxOctets)) replaced[path] = *file;
    }
    return replaced;
}

Result<void> putInPlace(const files::Folder& state, const Snapshot& snapshot) {
    for (const auto& [path, content] : snapshot.Files) {
        const auto temporary = beneath(parentOf(path), ".restore-file");
        TRY(writePrivate(state, temporary, content));
        TRY(state.Rename(temporary, path));
    }
    return state.Flush();
}

Result<void> writeStaged(const files::Folder& state, const Snapshot& snapshot) {
    for (const auto& [path, content] : snapshot.Files) {
        TRY(writePrivate(state, beneath(staged, path), content));
    }
    return mark(state, ready);
}

// Removes the marker first: no start may find it beside incomplete files.
Result<void> discardStaged(const files::Folder& state) {
    TRY(state.RemoveTree(ready));
    TRY(state.Flush());
    return state.RemoveTree(staged);
}

Result<void> writeTrial(const files::Folder& state, const Snapshot& snapshot) {
    // The restore also adds markers, the backup's folders, and numbers that were given out since.
    constexpr size_t more = size_t{64} << 10;
    for (const auto marker : markers) {
        TRY(writePrivate(state, beneath(discarded, marker), Bytes(more / std::size(markers))));
    }
    for (const auto& [path, content] : snapshot.Files) {
        TRY(writePrivate(state, beneath(discarded, path), content));
    }
    return {};
}

// Once the live files have moved, there is no start without the restored ones. So first this writes
// as much as the restore will, and removes it.
Result<void> checkRoom(const files::Folder& state, const Snapshot& snapshot) {
    const auto written = writeTrial(state, snapshot);
    TRY(removeTree(state, discarded));
    if (written) return {};
    return Error(Format("{}: {}", ErrNoRoom.Text, written.error()), ErrNoRoom);
}

// Each step can be repeated after an interruption.
Result<void> restore(const files::Folder& state, Snapshot snapshot) {
    TRY(checkDestinations(state, snapshot));
    TRY(const auto live, replacedFiles(state, snapshot));
    TRY(const bool hasBegun, regular(state, moving));
    TRY(const bool hasMoved, regular(state, moved));
    if (!hasBegun && !hasMoved) {
        TRY(checkRoom(state, snapshot));
        TRY(removeTree(state, backup));
        TRY(mark(state, moving));
    }
    if (!hasMoved) {
        TRY(moveAside(state, live));
        TRY(mark(state, moved));
    }
    TRY(const auto replaced, replacedNumbers(state));
    continueNumbers(snapshot, replaced);
    stopTimers(snapshot);
    TRY(putInPlace(state, snapshot));
    TRY(state.Rename(staged, discarded));
    TRY(state.Flush());
    return state.RemoveTree(discarded);
}

}  // namespace

Result<void> Stage(const std::string& stateFolder, const Snapshot& snapshot) {
    const MutexLock lock(oneAtATime);
    TRY(check(snapshot));
    TRY(const auto state, openState(stateFolder));
    TRY(const auto waiting, inspect(state, staged));
    if (waiting) return Error("a restore already waits; cancel it before choosing another");
    TRY(checkDestinations(state, snapshot));
    TRY(inventory(state, "", Reading::Live));  // reports now why the restore would fail
    TRY(inspect(state, backup));

    auto done = writeStaged(state, snapshot);
    if (!done) (void)discardStaged(state);  // or it would fill the disk and block the next try
    return done;
}

bool Staged(const std::string& stateFolder) {
    const auto state = openState(stateFolder);
    return state && regular(*state, ready).value_or(false);
}

bool HasBackup(const std::string& stateFolder) {
    const auto state = openState(stateFolder);
    return state && inspect(*state, backup).value_or(std::nullopt).has_value();
}

Result<void> Unstage(const std::string& stateFolder) {
    const MutexLock lock(oneAtATime);
    TRY(const auto state, openState(stateFolder));
    TRY(const bool late, begun(state));
    if (late) return Error("the restore has already begun; restart the helper to finish it");
    TRY(const auto waiting, inspect(state, staged));
    return waiting ? discardStaged(state) : Result<void>();
}

Result<std::vector<std::string>> Apply(const std::string& stateFolder) {
    const MutexLock lock(oneAtATime);
    TRY(const auto state, openState(stateFolder));
    TRY(removeTree(state, discarded));
    TRY(const bool waits, regular(state, ready));
    if (!waits) {
        TRY(const bool lost, begun(state));
        if (lost) return Error("restore marker missing; refusing to discard recovery files");
        TRY(removeTree(state, staged));
        return std::vector<std::string>();
    }
    TRY(const auto snapshot, readSnapshot(state, staged, Reading::Staged));
    TRY(restore(state, snapshot));
    return snapshot.Names();
}

Result<void> CheckRoom(const std::string& stateFolder) {
    const MutexLock lock(oneAtATime);
    TRY(const auto state, openState(stateFolder));
    TRY(const auto snapshot, readSnapshot(state, staged, Reading::Staged));
    return checkRoom(state, snapshot);
}

Result<bool> Begun(const std::string& stateFolder) {
    TRY(const auto state, openState(stateFolder));
    return begun(state);
}

}  // namespace tarnwel::snapshot
