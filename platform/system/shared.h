#pragma once

#include <cerrno>
#include <memory>
#include <string_view>

#include "platform/system/descriptor.h"
#include "platform/system/error.h"

namespace tarnwel::system {

// A non-blocking socket or pipe that several threads use and any may close. A call in progress
// keeps it open, so its number can't become another file's meanwhile.
class Shared {
public:
    explicit Shared(Descriptor open) : open(std::make_shared<const Descriptor>(std::move(open))) {}
    ~Shared() { Close(); }
    Shared(const Shared&) = delete;
    Shared& operator=(const Shared&) = delete;

    // These call `attempt(number)`, a system call or a function like one (-1 and errno), until it
    // could read or write something. `what` begins the text of a failure.
    template <class Attempt>
    Result<size_t> Read(const Context& context, std::string_view what, Attempt attempt) {
        return repeat(context, what, &Readiness::ToRead, attempt);
    }
    template <class Attempt>
    Result<size_t> Write(const Context& context, std::string_view what, Attempt attempt) {
        return repeat(context, what, &Readiness::ToWrite, attempt);
    }

    // For calls that never wait. Null once it is closed.
    std::shared_ptr<const Descriptor> Take() {
        const MutexLock lock(mutex);
        return open;
    }

    // Calls in progress fail with ErrClosed at once; the last of them closes it.
    void Close() {
        std::shared_ptr<const Descriptor> last;  // destroyed after the lock
        const MutexLock lock(mutex);
        last.swap(open);
        readiness.Close();
    }

private:
    template <class Attempt>
    Result<size_t> repeat(const Context& context, std::string_view what,
                          Result<void> (Readiness::*wait)(const Context&, int), Attempt& attempt) {
        for (;;) {
            if (context.Ended()) return context.Cause();
            const auto held = Take();
            if (!held) return ErrClosed;
            const auto result = attempt(held->Number());
            if (result >= 0) return static_cast<size_t>(result);
            if (errno == EINTR) continue;
            if (errno != EAGAIN) return Failed(what, errno);
            TRY((readiness.*wait)(context, held->Number()));
        }
    }

    Readiness readiness;
    Mutex mutex;
    std::shared_ptr<const Descriptor> open GUARDED_BY(mutex);
};

}  // namespace tarnwel::system
