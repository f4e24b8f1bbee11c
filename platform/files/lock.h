#pragma once

#include <string>

#include "base/context.h"
#include "base/result.h"
#include "platform/system/descriptor.h"

namespace tarnwel::files {

inline constexpr ErrorKind ErrLocked{"in use by another program"};

// Held by one process (and one thread) at a time, over load, change and save of a file that several
// write. It is a file of its own beside that one: `path` is made when missing and stays.
class Lock {
public:
    static Result<Lock> Take(const Context& context, const std::string& path);
    // Of a folder itself, for a program that has it to itself while it runs. Never waits:
    // ErrLocked.
    static Result<Lock> TakeFolder(const std::string& path);
    // The same lock, for those who hold it briefly: waits for its turn.
    static Result<Lock> AwaitFolder(const Context& context, const std::string& path);

private:
    explicit Lock(system::Descriptor file) : file(std::move(file)) {}

    system::Descriptor file;  // closing it lets go of the lock
};

}  // namespace tarnwel::files
