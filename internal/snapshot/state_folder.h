#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "internal/snapshot/snapshot.h"
#include "platform/files/folder.h"

// The state directory as snapshots see it: nothing leads out of it, and links are refused.
namespace tarnwel::snapshot {

// Held while a snapshot is taken, staged, cancelled or restored.
extern Mutex oneAtATime;

Result<files::Folder> openState(const std::string& path);

// Nothing when it doesn't exist; an error unless it is a file or folder beneath folders.
Result<std::optional<files::Entry>> inspect(const files::Folder& folder, std::string_view path);

// Whether a regular file is there; an error when something else is.
Result<bool> regular(const files::Folder& folder, std::string_view path);

// The live state holds files that don't belong in a snapshot; a staged snapshot holds none.
enum class Reading { Live, Staged };

// The paths, beneath `root`, of the files that belong in a snapshot.
Result<std::vector<std::string>> inventory(const files::Folder& folder, const std::string& root,
                                           Reading reading);

// A checked snapshot of them.
Result<Snapshot> readSnapshot(const files::Folder& folder, const std::string& root,
                              Reading reading);

// "a/b"; one alone when the other is empty.
std::string beneath(std::string_view folder, std::string_view path);

// The files that tell how far a restore has come, in the staged snapshot's folder.
inline constexpr std::string_view markers[] = {".ready", ".moving", ".moved", ".installed"};

}  // namespace tarnwel::snapshot
