#include "platform/system/descriptor.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>

#include "platform/system/error.h"

namespace tarnwel::system {

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept {
    if (this != &other) {
        Close();
        number = other.Release();
    }
    return *this;
}

bool Descriptor::Close() {
    // After an interruption the file is closed as well, so we never close it twice.
    return number < 0 || close(Release()) == 0 || errno == EINTR;
}

namespace {

// An event that wakes a thread out of poll. Each thread keeps one for life, since it waits for one
// thing at a time. There is none when too many files are open.
const Descriptor& ownBell() {
    thread_local Descriptor bell;
    if (!bell) bell = Descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    return bell;
}

void ring(int bell) { eventfd_write(bell, 1); }

void silence(int bell) {
    eventfd_t rung = 0;
    eventfd_read(bell, &rung);
}

}  // namespace

Result<void> Readiness::ToRead(const Context& context, int descriptor) {
    return wait(context, descriptor, POLLIN);
}

Result<void> Readiness::ToWrite(const Context& context, int descriptor) {
    return wait(context, descriptor, POLLOUT);
}

void Readiness::Close() {
    const MutexLock lock(mutex);
    closed = true;
    for (const int bell : bells) ring(bell);
}

Result<void> Readiness::wait(const Context& context, int descriptor, short events) {
    const int bell = ownBell().Number();
    if (bell < 0) return Failed("eventfd", errno);
    {
        const MutexLock lock(mutex);
        if (closed) return ErrClosed;
        bells.push_back(bell);
    }
    {
        const EndHook hook(context, [bell] { ring(bell); });
        pollfd list[] = {{descriptor, events, 0}, {bell, POLLIN, 0}};
        poll(list, 2, -1);  // an interruption counts as ready: the next attempt will show
    }
    const MutexLock lock(mutex);
    std::erase(bells, bell);
    if (!closed && !context.Ended()) return {};
    silence(bell);  // from now on nobody signals it
    if (closed) return ErrClosed;
    return context.Cause();
}

}  // namespace tarnwel::system
