#include "platform/system/stat.h"

#include <cerrno>

#include "platform/system/error.h"

namespace tarnwel::system {
namespace {

Result<struct statx> look(int at, const char* path, int flags, const std::string& name) {
    struct statx about {};
    if (statx(at, path, flags, STATX_BASIC_STATS, &about) == 0) return about;
    return Failed("stat " + name, errno);
}

}  // namespace

Result<struct statx> Stat(const std::string& name, int folder, int flags) {
    return look(folder, name.c_str(), flags, name);
}

Result<struct statx> StatOpen(int file, const std::string& name) {
    return look(file, "", AT_EMPTY_PATH, name);
}

}  // namespace tarnwel::system
