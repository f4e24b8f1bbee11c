#pragma once

#include "internal/ui/pages/frame.h"

// Downloads everything that the helper stores as one file, and restores such a file at the next
// start. Both ask for the password again: a snapshot holds every key, and a restore replaces them.
namespace tarnwel::ui::pages {

inline constexpr size_t MaxSnapshotUpload = 30 << 20;

http::Response SnapshotPage(Frame& frame, Visit& visit);
http::Response SnapshotDownload(Frame& frame, Visit& visit);
http::Response SnapshotRestore(Frame& frame, Visit& visit);
http::Response SnapshotCancel(Frame& frame, Visit& visit);

}  // namespace tarnwel::ui::pages
