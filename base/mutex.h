#pragma once

#include <condition_variable>
#include <mutex>

// Clang checks these: what a mutex guards, and who must hold it.
#if defined(__clang__)
#define TARNWEL_THREAD(x) __attribute__((x))
#else
#define TARNWEL_THREAD(x)
#endif
#define CAPABILITY(x) TARNWEL_THREAD(capability(x))
#define SCOPED_CAPABILITY TARNWEL_THREAD(scoped_lockable)
#define GUARDED_BY(x) TARNWEL_THREAD(guarded_by(x))
#define PT_GUARDED_BY(x) TARNWEL_THREAD(pt_guarded_by(x))
#define REQUIRES(...) TARNWEL_THREAD(requires_capability(__VA_ARGS__))
#define EXCLUDES(...) TARNWEL_THREAD(locks_excluded(__VA_ARGS__))
#define ACQUIRE(...) TARNWEL_THREAD(acquire_capability(__VA_ARGS__))
#define RELEASE(...) TARNWEL_THREAD(release_capability(__VA_ARGS__))
#define NO_THREAD_SAFETY_ANALYSIS TARNWEL_THREAD(no_thread_safety_analysis)

namespace tarnwel {

class Context;

class CAPABILITY("mutex") Mutex {
public:
    void Lock() ACQUIRE() { mutex.lock(); }
    void Unlock() RELEASE() { mutex.unlock(); }

private:
    std::mutex mutex;
};

// Holds a mutex until the end of the block. Unlock and Lock release it in between.
class SCOPED_CAPABILITY MutexLock {
public:
    explicit MutexLock(Mutex& mutex) ACQUIRE(mutex) : mutex(mutex) { mutex.Lock(); }
    ~MutexLock() RELEASE() {
        if (held) mutex.Unlock();
    }
    MutexLock(const MutexLock&) = delete;
    MutexLock& operator=(const MutexLock&) = delete;

    void Unlock() RELEASE() {
        held = false;
        mutex.Unlock();
    }
    void Lock() ACQUIRE() {
        mutex.Lock();
        held = true;
    }

private:
    Mutex& mutex;
    bool held = true;
};

// Lets threads wait, with a mutex, until others have changed something:
//
//     MutexLock lock(mutex);
//     if (!changed.Wait(context, mutex, [&]() REQUIRES(mutex) { return !list.empty(); })) {
//         return context.Cause();
//     }
class Condition {
public:
    // Call these after the change, with or without the mutex. Hold it if the waiter may destroy
    // this object as soon as it sees the change.
    void NotifyOne();
    void NotifyAll();

    template <class Predicate>
    void Wait(Mutex& mutex, Predicate until) REQUIRES(mutex) NO_THREAD_SAFETY_ANALYSIS {
        while (!until()) block(mutex);
    }

    // False when the context ended and `until` still doesn't hold.
    template <class Predicate>
    bool Wait(const Context& context, Mutex& mutex, Predicate until)
        REQUIRES(mutex) NO_THREAD_SAFETY_ANALYSIS {
        while (!until()) {
            if (!block(context, mutex)) return until();
        }
        return true;
    }

private:
    void block(Mutex& mutex);
    bool block(const Context& context, Mutex& mutex);

    // A waiter takes this before it releases the caller's mutex, and so does every notification. So
    // none is lost, although the end of a context comes without the caller's mutex.
    std::mutex inner;
    std::condition_variable condition;
};

}  // namespace tarnwel
