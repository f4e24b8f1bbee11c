#pragma once

#include <utility>
#include <vector>

#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel::system {

// An open file, socket or pipe. Its destructor closes it. Open all files close-on-exec.
class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number(number) {}
    ~Descriptor() { Close(); }
    Descriptor(Descriptor&& other) noexcept : number(std::exchange(other.number, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept;

    int Number() const { return number; }
    explicit operator bool() const { return number >= 0; }

    // Closes it if it is open. False when the system reports that written data was lost.
    bool Close();
    int Release() { return std::exchange(number, -1); }

private:
    int number = -1;
};

// Lets threads wait until non-blocking sockets and pipes can be read or written. Try first, wait if
// the system says EAGAIN, then try again.
class Readiness {
public:
    // Return the cause when the context ends first, and ErrClosed after Close. An error or the
    // peer's end counts as ready: the next attempt will show it.
    Result<void> ToRead(const Context& context, int descriptor);
    Result<void> ToWrite(const Context& context, int descriptor);

    // Wakes all waiting threads, and all that come later. The descriptor itself may be closed when
    // they have left.
    void Close();

private:
    Result<void> wait(const Context& context, int descriptor, short events);

    Mutex mutex;
    bool closed GUARDED_BY(mutex) = false;
    std::vector<int> bells GUARDED_BY(mutex);  // of the waiting threads
};

}  // namespace tarnwel::system
