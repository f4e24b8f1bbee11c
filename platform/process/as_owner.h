#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"

namespace tarnwel::process {

// While it lives, a process of the superuser has only the rights of a folder's owner, in all its
// threads. So links that he has put into the folder lead to nothing that he can't reach himself.
class AsOwner {
public:
    // Gives null where there is nothing to give up: we aren't the superuser, or the folder is his.
    static Result<std::unique_ptr<AsOwner>> Of(const std::string& folder);
    ~AsOwner();
    AsOwner(const AsOwner&) = delete;
    AsOwner& operator=(const AsOwner&) = delete;

private:
    AsOwner();

    // As they were before.
    const uint32_t group;
    std::vector<uint32_t> otherGroups;
};

}  // namespace tarnwel::process
