#pragma once

#include <string>
#include <vector>

#include "internal/snapshot/snapshot.h"

// A snapshot is restored in two steps, so that it never meets a running program: it is staged in
// the state directory, and the next start puts it in place before anything else is read there.
// Whenever that is interrupted, the start after it goes on.
namespace tarnwel::snapshot {

// Changes no live file. After a failure it removes what it has staged; when that fails too, Unstage
// or the next start does.
Result<void> Stage(const std::string& stateFolder, const Snapshot& snapshot);

// Whether the next start restores something.
bool Staged(const std::string& stateFolder);

// Cancels what Stage did.
Result<void> Unstage(const std::string& stateFolder);

// Restores what is staged, if anything is, and gives the paths of the restored files. The earlier
// ones are kept in the folder "before-restore".
Result<std::vector<std::string>> Apply(const std::string& stateFolder);

bool HasBackup(const std::string& stateFolder);  // whether that folder is there

// Whether a restore has begun and not ended. Until the next start has finished it, nobody may
// create or write a file that snapshots hold.
Result<bool> Begun(const std::string& stateFolder);

}  // namespace tarnwel::snapshot
