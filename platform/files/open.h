#pragma once

#include <string>
#include <vector>

#include "platform/files/files.h"
#include "platform/system/descriptor.h"

// Shared by this package's sources: work on files that are already open. `name` is for error texts.

namespace tarnwel::files {

// open(2) with close-on-exec, tried again when a signal comes between.
Result<system::Descriptor> openAt(int folder, const std::string& name, int flags, int mode = 0);

// Opens the folder that holds `path`, in order to make something in it. Others may change a link on
// the way at any time, so creating a file and changing its owner must not each walk the path again.
Result<system::Descriptor> openParent(const std::string& path);
// Creates the file `path` in that folder with mode 0600, or fails with ErrExists.
Result<system::Descriptor> createIn(int parent, const std::string& path, int flags);
// If we are the superuser, gives a newly made file to the owner of its folder.
void giveToFolderOwner(int made, int parent);

Result<Bytes> readAll(int file, const std::string& name, size_t max);
Result<void> writeAll(int file, const std::string& name, ByteView content);
Result<void> flush(int file, const std::string& name);
// Flushes and closes the file, and reports any failure.
Result<void> finish(system::Descriptor& file, const std::string& name);

Result<Entry> lookAt(int folder, const std::string& name, bool followLink);
Result<std::vector<Entry>> listAll(system::Descriptor folder, const std::string& name);
Result<void> removeTreeAt(int folder, const std::string& name);

}  // namespace tarnwel::files
