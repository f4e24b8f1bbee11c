/*
 * Turns interrupt and terminate signals into calls on an ordinary thread, and keeps broken pipes
 * from ending the program. The handler just writes to an event counter, which is allowed at any
 * moment; the thread blocks on that counter and calls the function. The counter outlives each
 * StopSignals, while the flag and the thread belong to one.
 */
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <utility>

#include "base/thread.h"
#include "platform/process/self.h"

namespace tarnwel::process {

namespace {

constexpr int stops[] = {SIGINT, SIGTERM};

// Never closed: a signal may still write to it after the last listener has left.
int bell() {
    static const int opened = eventfd(0, EFD_CLOEXEC);
    return opened;
}
std::atomic<int> rung;

void ring(int) {
    const int before = errno;
    const uint64_t once = 1;
    [[maybe_unused]] const auto written = write(rung, &once, sizeof once);
    errno = before;
}

}  // namespace

struct StopSignals::catcher {
    std::atomic<bool> stopping = false;
    Thread thread;
};

StopSignals::StopSignals(std::function<void()> caught) : own(std::make_unique<catcher>()) {
    rung = bell();
    own->thread = Thread("signals", [&stopping = own->stopping, caught = std::move(caught)] {
        while (true) {
            uint64_t count = 0;
            const bool heard = read(bell(), &count, sizeof count) == sizeof count;
            if (stopping || (!heard && errno != EINTR)) return;
            if (heard) caught();
        }
    });
    struct sigaction action {};
    action.sa_handler = ring;
    action.sa_flags = SA_RESTART | SA_ONSTACK;
    for (const int signal : stops) sigaction(signal, &action, nullptr);
}

StopSignals::~StopSignals() {
    for (const int signal : stops) std::signal(signal, SIG_DFL);
    // Set before the ring: otherwise the thread could wake, miss the flag and block again, and
    // Join would wait forever.
    own->stopping = true;
    ring(0);
    own->thread.Join();
}

void IgnoreBrokenPipes() { std::signal(SIGPIPE, SIG_IGN); }

}  // namespace tarnwel::process
