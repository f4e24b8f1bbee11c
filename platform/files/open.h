#pragma once

#include <string>
#include <vector>

#include "platform/files/files.h"
#include "platform/system/descriptor.h"

// What this package's sources share: work on files that are open already. `name` is for the errors.

namespace tarnwel::files {

// open(2) with close-on-exec, tried again when a signal comes between.
Result<system::Descriptor> openAt(int folder, const std::string& name, int flags, int mode = 0);

// The folder that holds `path`, in order to make something in it. Whoever owns a folder on the way
// may change a link there at any time, so making and giving away must not each walk the path.
Result<system::Descriptor> openParent(const std::string& path);
// Makes the file `path` in that folder, with mode 0600, or fails with ErrExists.
Result<system::Descriptor> createIn(int parent, const std::string& path, int flags);
// As the superuser, gives what was just made in that folder to the folder's owner.
void giveToFolderOwner(int made, int parent);

Result<Bytes> readAll(int file, const std::string& name, size_t max);
Result<void> writeAll(int file, const std::string& name, ByteView content);
Result<void> flush(int file, const std::string& name);
// Flushes and closes it, and says whether all of that went well.
Result<void> finish(system::Descriptor& file, const std::string& name);

Result<Entry> lookAt(int folder, const std::string& name, bool followLink);
Result<std::vector<Entry>> listAll(system::Descriptor folder, const std::string& name);
Result<void> removeTreeAt(int folder, const std::string& name);

}  // namespace tarnwel::files
