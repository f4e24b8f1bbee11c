#include "platform/files/lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <thread>

#include "platform/files/open.h"

namespace tarnwel::files {

namespace {

// If the superuser makes the file, it is given to the folder's owner, who could not open it
// otherwise.
Result<system::Descriptor> openLockFile(const std::string& path) {
    TRY(const auto parent, openParent(path));
    auto made = createIn(parent.Number(), path, O_RDWR);
    if (!made && Is(made.error(), system::ErrExists)) {
        return openAt(AT_FDCWD, path, O_RDWR | O_NOFOLLOW);
    }
    if (made) giveToFolderOwner(made->Number(), parent.Number());
    return made;
}

Result<void> awaitLock(const Context& context, int file, const std::string& path) {
    while (flock(file, LOCK_EX | LOCK_NB) != 0) {
        if (errno != EWOULDBLOCK && errno != EINTR) return system::Failed("lock " + path, errno);
        // The system can't wait for a lock and for our context at once. The lock is held only for
        // milliseconds.
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        if (context.Ended()) return context.Cause();
    }
    return {};
}

}  // namespace

Result<Lock> Lock::Take(const Context& context, const std::string& path) {
    TRY(auto file, openLockFile(path));
    TRY(awaitLock(context, file.Number(), path));
    return Lock(std::move(file));
}

Result<Lock> Lock::AwaitFolder(const Context& context, const std::string& path) {
    TRY(auto folder, openAt(AT_FDCWD, path, O_RDONLY | O_DIRECTORY));
    TRY(awaitLock(context, folder.Number(), path));
    return Lock(std::move(folder));
}

Result<Lock> Lock::TakeFolder(const std::string& path) {
    TRY(auto folder, openAt(AT_FDCWD, path, O_RDONLY | O_DIRECTORY));
    while (flock(folder.Number(), LOCK_EX | LOCK_NB) != 0) {
        if (errno == EWOULDBLOCK) return Wrap(path, ErrLocked);
        if (errno != EINTR) return system::Failed("lock " + path, errno);
    }
    return Lock(std::move(folder));
}

}  // namespace tarnwel::files
