#pragma once

#include <string>
#include <vector>

#include "internal/snapshot/snapshot.h"

// A snapshot is restored in two steps, so that no program is running on the files. First it is
// staged in the state directory. The next start then puts it in place before it reads anything else
// there. After an interruption, the following start continues.
namespace tarnwel::snapshot {

// Changes no live file. After a failure it removes the staged files; if that fails too, Unstage or
// the next start does it.
Result<void> Stage(const std::string& stateFolder, const Snapshot& snapshot);

// Whether the next start will restore a snapshot.
bool Staged(const std::string& stateFolder);

// Removes the staged snapshot.
Result<void> Unstage(const std::string& stateFolder);

inline constexpr ErrorKind ErrNoRoom{"the snapshot can't be restored yet"};

// Restores the staged snapshot, if there is one, and returns the paths of the restored files. The
// replaced files stay in the folder "before-restore". After ErrNoRoom the state is unchanged, and
// the snapshot stays staged.
Result<std::vector<std::string>> Apply(const std::string& stateFolder);

// Fails with ErrNoRoom while the disk has no room to restore the staged snapshot.
Result<void> CheckRoom(const std::string& stateFolder);

bool HasBackup(const std::string& stateFolder);  // whether "before-restore" exists

// Whether a restore has begun but not ended. Until the next start has finished it, nobody may
// create or write files that belong in snapshots.
Result<bool> Begun(const std::string& stateFolder);

}  // namespace tarnwel::snapshot
