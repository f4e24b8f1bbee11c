#pragma once

#include <string>
#include <vector>

#include "platform/files/files.h"
#include "platform/system/descriptor.h"

// What this package's sources share: work on files that are open already. `name` is for the errors.

namespace tarnwel::files {

// open(2) with close-on-exec, tried again when a signal comes between.
Result<system::Descriptor> openAt(int folder, const std::string& name, int flags, int mode = 0);

// As the superuser, gives what was just made at `path` to the owner of the folder that it is in.
void giveToFolderOwner(int file, const std::string& path);

Result<Bytes> readAll(int file, const std::string& name, size_t max);
Result<void> writeAll(int file, const std::string& name, ByteView content);
Result<void> flush(int file, const std::string& name);
// Flushes and closes it, and says whether all of that went well.
Result<void> finish(system::Descriptor& file, const std::string& name);

Result<Entry> lookAt(int folder, const std::string& name, bool followLink);
Result<std::vector<Entry>> listAll(system::Descriptor folder, const std::string& name);
Result<void> removeTreeAt(int folder, const std::string& name);

}  // namespace tarnwel::files
