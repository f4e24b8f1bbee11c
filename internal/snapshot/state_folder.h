#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "internal/snapshot/snapshot.h"
#include "platform/files/folder.h"

// For this package only: the state directory, where no path can leave it and links are refused.
namespace tarnwel::snapshot {

inline constexpr std::string_view helperFormat = "tarnwel-helper-snapshot";
inline constexpr size_t maxFiles = 1024;
inline constexpr size_t maxOctets = size_t{16} << 20;  // for all files together

// Every snapshot is checked with this before any use, wherever it comes from.
Result<void> check(const Snapshot& snapshot);

// Locked while a snapshot is taken, staged, cancelled or restored.
extern Mutex oneAtATime;

Result<files::Folder> openState(const std::string& path);

// Nothing if it doesn't exist. Fails unless it is a file or folder, and everything above it is a
// folder.
Result<std::optional<files::Entry>> inspect(const files::Folder& folder, std::string_view path);

// Whether it is a regular file. Fails if it is something else.
Result<bool> regular(const files::Folder& folder, std::string_view path);

// The live state also has files that don't belong in a snapshot; a staged snapshot must not.
enum class Reading { Live, Staged };

// The paths, beneath `root`, of the files that belong in a snapshot.
Result<std::vector<std::string>> inventory(const files::Folder& folder, const std::string& root,
                                           Reading reading);

// Reads and checks a snapshot of these files.
Result<Snapshot> readSnapshot(const files::Folder& folder, const std::string& root,
                              Reading reading);

// Joins the two as "a/b"; if one is empty, returns the other.
std::string beneath(std::string_view folder, std::string_view path);

// The files that show the progress of a restore, in the staged snapshot's folder. ".installed" is
// no longer written, but an earlier version may have left one: then its restore has begun.
inline constexpr std::string_view markers[] = {".ready", ".moving", ".moved", ".installed"};

}  // namespace tarnwel::snapshot
