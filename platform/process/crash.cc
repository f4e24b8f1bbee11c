#include <execinfo.h>
#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <exception>

#include "base/thread.h"
#include "platform/process/self.h"
#include "platform/system/error.h"

// A crash may happen anywhere, even inside malloc. So the report only writes, and allocates no
// memory.

namespace tarnwel::process {

namespace {

constexpr int crashes[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT, SIGSYS};

std::atomic<int> copy = -1;

template <class Write>
void toBoth(Write write) {
    write(STDERR_FILENO);
    if (copy >= 0) write(copy);
}

void say(const char* text) {
    toBoth([&](int to) { [[maybe_unused]] const auto done = write(to, text, std::strlen(text)); });
}

void describe(int signal) {
    char thread[16] = "?";
    pthread_getname_np(pthread_self(), thread, sizeof thread);
    const char* name = sigdescr_np(signal);
    say("crash: ");
    say(name != nullptr ? name : "unknown signal");
    say(" in thread ");
    say(thread);
    say("\n");
    void* calls[64];
    const int depth = backtrace(calls, 64);
    toBoth([&](int to) { backtrace_symbols_fd(calls, depth, to); });
}

void report(int signal, siginfo_t*, void*) {
    static std::atomic<pid_t> reporter;
    const pid_t own = gettid();
    pid_t nobody = 0;
    if (reporter.compare_exchange_strong(nobody, own)) describe(signal);
    // If several threads crash together, the first one reports, and its end ends the program. A
    // broken stack can crash the report too, which then stops there.
    while (reporter != own) pause();

    std::signal(signal, SIG_DFL);
    raise(signal);  // delivered when this function returns; ends the program as usual
}

[[noreturn]] void reportException() {
    try {
        if (std::current_exception()) throw;
    } catch (const std::exception& fault) {
        say("crash: nobody caught: ");
        say(fault.what());
        say("\n");
    } catch (...) {
        say("crash: nobody caught what was thrown\n");
    }
    std::abort();
}

}  // namespace

Result<void> ReportCrashes(int descriptor) {
    if (descriptor >= 0) {
        const int own = fcntl(descriptor, F_DUPFD_CLOEXEC, 3);
        if (own < 0) return system::Failed("keep crash report", errno);
        const int earlier = copy.exchange(own);
        if (earlier >= 0) close(earlier);
    }
    static const SpareStack ofThisThread;  // for the main thread, which ends last
    void* call = nullptr;
    backtrace(&call, 1);  // loads its library now, not during a crash
    std::set_terminate(reportException);
    struct sigaction action {};
    action.sa_sigaction = report;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (const int signal : crashes) sigaction(signal, &action, nullptr);
    return {};
}

}  // namespace tarnwel::process
