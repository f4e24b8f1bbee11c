#pragma once

#include <string>

#include "base/context.h"
#include "base/result.h"
#include "platform/system/descriptor.h"

namespace tarnwel::files {

inline constexpr ErrorKind ErrLocked{"in use by another program"};

// A lock for a file that several programs write: hold it while you load, change and save the file.
// Only one process (and one thread) has it at a time. `path` is a lock file of its own, which is
// made when missing and stays.
class Lock {
public:
    static Result<Lock> Take(const Context& context, const std::string& path);
    // Locks the folder itself, for a program that uses it alone while it runs. Never waits: fails
    // with ErrLocked.
    static Result<Lock> TakeFolder(const std::string& path);
    // Waits for the same lock, for callers that hold it briefly.
    static Result<Lock> AwaitFolder(const Context& context, const std::string& path);

private:
    explicit Lock(system::Descriptor file) : file(std::move(file)) {}

    system::Descriptor file;  // closing it releases the lock
};

}  // namespace tarnwel::files
