#pragma once

#include <utility>
#include <vector>

#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel::system {

// An open file, socket or pipe, closed by its owner's destructor. Open them all close-on-exec.
class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number(number) {}
    ~Descriptor() { Close(); }
    Descriptor(Descriptor&& other) noexcept : number(std::exchange(other.number, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept;

    int Number() const { return number; }
    explicit operator bool() const { return number >= 0; }

    // Closes it, if it is open; false when the system reports that something written was lost.
    bool Close();
    int Release() { return std::exchange(number, -1); }

private:
    int number = -1;
};

// Lets threads wait until sockets and pipes (non-blocking ones) have octets or room. Try first,
// wait when the system says EAGAIN, then try again.
class Readiness {
public:
    // Return the cause when the context ends first, ErrClosed once Close was called. An error or
    // the peer's end counts as ready: the next try tells.
    Result<void> ToRead(const Context& context, int descriptor);
    Result<void> ToWrite(const Context& context, int descriptor);

    // Wakes all who wait, and everybody who comes later. The descriptor itself may be closed when
    // they have left.
    void Close();

private:
    Result<void> wait(const Context& context, int descriptor, short events);

    Mutex mutex;
    bool closed GUARDED_BY(mutex) = false;
    std::vector<int> bells GUARDED_BY(mutex);  // of the threads that wait
};

}  // namespace tarnwel::system
