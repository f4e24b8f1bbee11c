#include "platform/system/descriptor.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>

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
    // After an interruption it is closed as well: never closed twice.
    return number < 0 || close(Release()) == 0 || errno == EINTR;
}

namespace {

Descriptor makeBell() { return Descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)); }

void ring(const Descriptor& bell) {
    const uint64_t once = 1;
    while (write(bell.Number(), &once, sizeof once) < 0 && errno == EINTR) {
    }
}

}  // namespace

Readiness::Readiness() : closing(makeBell()) {}

Result<void> Readiness::ToRead(const Context& context, int descriptor) {
    return wait(context, descriptor, POLLIN);
}

Result<void> Readiness::ToWrite(const Context& context, int descriptor) {
    return wait(context, descriptor, POLLOUT);
}

void Readiness::Close() { ring(closing); }

Result<void> Readiness::wait(const Context& context, int descriptor, short events) {
    const Descriptor ended = makeBell();
    if (!ended || !closing) return Failed("eventfd", EMFILE);
    const EndHook hook(context, [&ended] { ring(ended); });
    pollfd list[] = {
        {descriptor, events, 0}, {closing.Number(), POLLIN, 0}, {ended.Number(), POLLIN, 0}};
    while (poll(list, 3, -1) < 0) {
        if (errno != EINTR && errno != EAGAIN) return Failed("poll", errno);
    }
    if (list[1].revents != 0) return ErrClosed;
    if (list[2].revents != 0) return context.Cause();
    return {};
}

}  // namespace tarnwel::system
