#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <string>

#include "base/result.h"

namespace tarnwel::system {

// Describes a file as stat(2) does, which fails on 32-bit boards if the file is dated after 2038.
// `folder` and `flags` are those of fstatat(2).
Result<struct statx> Stat(const std::string& name, int folder = AT_FDCWD, int flags = 0);
// The same for an open file; `name` is for error texts.
Result<struct statx> StatOpen(int file, const std::string& name);

}  // namespace tarnwel::system
