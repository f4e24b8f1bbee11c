#include "platform/process/as_owner.h"

#include <grp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/system/error.h"

namespace tarnwel::process {

Result<std::unique_ptr<AsOwner>> AsOwner::Of(const std::string& folder) {
    struct stat about {};
    if (stat(folder.c_str(), &about) != 0) return system::Failed("stat " + folder, errno);
    if (geteuid() != 0 || about.st_uid == 0) return std::unique_ptr<AsOwner>();

    std::unique_ptr<AsOwner> acting(new AsOwner);
    // The user comes last, since that user may not change groups.
    if (setgroups(0, nullptr) != 0 || setegid(about.st_gid) != 0 || seteuid(about.st_uid) != 0) {
        const int failure = errno;
        return system::Failed("act as the owner of " + folder, failure);
    }
    return acting;
}

AsOwner::AsOwner()
    : group(getegid()), otherGroups(static_cast<size_t>(std::max(getgroups(0, nullptr), 0))) {
    const int count = getgroups(static_cast<int>(otherGroups.size()), otherGroups.data());
    otherGroups.resize(static_cast<size_t>(std::max(count, 0)));
}

AsOwner::~AsOwner() {
    // If this fails, we have fewer rights, never more.
    [[maybe_unused]] const bool restored = seteuid(0) == 0 && setegid(group) == 0 &&
                                           setgroups(otherGroups.size(), otherGroups.data()) == 0;
}

}  // namespace tarnwel::process
