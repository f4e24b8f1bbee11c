#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"

namespace tarnwel::process {

// While it lives, a process of the superuser has only the rights of a folder's owner, in all its
// threads. So links that the owner has put into the folder lead only to what he can reach himself.
class AsOwner {
public:
    // Returns null when there are no rights to give up: we aren't the superuser, or the superuser
    // owns the folder.
    static Result<std::unique_ptr<AsOwner>> Of(const std::string& folder);
    ~AsOwner();
    AsOwner(const AsOwner&) = delete;
    AsOwner& operator=(const AsOwner&) = delete;

private:
    AsOwner();

    // The groups from before.
    const uint32_t group;
    std::vector<uint32_t> otherGroups;
};

}  // namespace tarnwel::process
