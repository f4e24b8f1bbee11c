#include "base/thread.h"

#include <pthread.h>
#include <sys/mman.h>

#include <csignal>
#include <exception>
#include <utility>

#include "base/mutex.h"

namespace tarnwel {

struct Thread::ending {
    Mutex mutex;
    Condition changed;
    bool ended GUARDED_BY(mutex) = false;
};

Thread::Thread() = default;

Thread::Thread(const std::string& name, std::function<void()> run)
    : end(std::make_shared<ending>()),
      thread([name = name.substr(0, 15), run = std::move(run), end = end]() mutable {
          const SpareStack spare;
          pthread_setname_np(pthread_self(), name.c_str());
          run();
          run = nullptr;  // destroys what it captured before the end is announced
          {
              MutexLock lock(end->mutex);
              end->ended = true;
          }
          end->changed.NotifyAll();
      }) {}

Thread::~Thread() { Join(); }

Thread::Thread(Thread&&) noexcept = default;

Thread& Thread::operator=(Thread&& other) noexcept {
    Join();
    end = std::move(other.end);
    thread = std::move(other.thread);
    return *this;
}

bool Thread::Joinable() const { return thread.joinable(); }

void Thread::Join() {
    if (thread.joinable()) thread.join();
}

bool Thread::JoinUntil(const Context& context) {
    if (!thread.joinable()) return true;
    auto& state = *end;
    {
        MutexLock lock(state.mutex);
        if (!state.changed.Wait(context, state.mutex,
                                [&]() REQUIRES(state.mutex) { return state.ended; })) {
            return false;
        }
    }
    thread.join();
    return true;
}

struct SpareStack::stacks {
    static constexpr size_t size = 32768;
    // Fresh pages cost no memory until they are used. The heap would return used ones.
    void* const octets =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    stack_t earlier{};
};

SpareStack::SpareStack() : own(std::make_unique<stacks>()) {
    if (own->octets == MAP_FAILED) return;  // only the report of an overflow is lost
    stack_t spare{};
    spare.ss_sp = own->octets;
    spare.ss_size = stacks::size;
    sigaltstack(&spare, &own->earlier);
}

SpareStack::~SpareStack() {
    if (own->octets == MAP_FAILED) return;
    sigaltstack(&own->earlier, nullptr);
    munmap(own->octets, stacks::size);
}

std::optional<std::string> CrashOf(const std::function<void()>& run) {
    try {
        run();
        return std::nullopt;
    } catch (const std::exception& fault) {
        return fault.what();
    } catch (...) {
        return "unknown exception";
    }
}

bool RunCaught(const Logf& logf, const std::string& name, const std::function<void()>& run) {
    const auto crash = CrashOf(run);
    if (crash) logf(name + ": crashed: " + *crash);
    return !crash;
}

void SetThreadStacks(size_t octets) {
    pthread_attr_t attributes;
    if (pthread_attr_init(&attributes) != 0) return;
    if (pthread_attr_setstacksize(&attributes, octets) == 0) {
        pthread_setattr_default_np(&attributes);
    }
    pthread_attr_destroy(&attributes);
}

}  // namespace tarnwel
