/*
 * Asks the system about this process and changes how it runs: its program file, signals, limits,
 * heap and rights. Two parts keep state between calls. A stop signal only adds to an event
 * counter, and a listening thread turns that into a function call, outside the signal handler.
 * AsOwner records the groups, lowers the effective rights, and raises them again when it is
 * destroyed.
 */
#include "platform/process/self.h"

#include <fcntl.h>
#include <grp.h>
#include <malloc.h>
#include <sched.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "platform/files/files.h"
#include "platform/system/stat.h"

namespace tarnwel::process {

Result<std::string> OwnPath() {
    char path[PATH_MAX];
    const auto length = readlink("/proc/self/exe", path, sizeof path);
    if (length < 0) return system::Failed("readlink /proc/self/exe", errno);
    // readlink writes no final zero, so the length sets the string's end.
    return WithoutDeletedMark(std::string(path, static_cast<size_t>(length)));
}

std::string WithoutDeletedMark(std::string path) {
    constexpr std::string_view mark = " (deleted)";
    if (path.ends_with(mark)) path.resize(path.size() - mark.size());
    return path;
}

Error Become(const std::string& path, const std::vector<std::string>& arguments) {
    // A library may have opened files without close-on-exec: they must not add up over restarts.
    close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
    // The pointers lead into `arguments`, which must stay unchanged until execv; the list has to
    // end with a null pointer.
    std::vector<char*> list;
    for (const auto& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
    list.push_back(nullptr);
    execv(path.c_str(), list.data());
    return system::Failed("start " + path, errno);
}

namespace {

constexpr int stops[] = {SIGINT, SIGTERM};

// Never closed: a signal may still write to it after the last listener has left.
int bell() {
    static const int opened = eventfd(0, EFD_CLOEXEC);
    return opened;
}
// The handler gets the number from here, and so stays out of bell(), whose static needs a guard
// when first set.
std::atomic<int> rung;

void ring(int) {
    // The signal may interrupt code that is about to look at errno.
    const int before = errno;
    const uint64_t once = 1;
    [[maybe_unused]] const auto written = write(rung, &once, sizeof once);
    errno = before;
}

}  // namespace

// The thread is declared last and so destroyed first, while the flag that it reads still exists.
struct StopSignals::catcher {
    std::atomic<bool> stopping = false;
    Thread thread;
};

StopSignals::StopSignals(std::function<void()> caught) : own(std::make_unique<catcher>()) {
    // Must be set before the handlers are installed, or an early signal would write to descriptor
    // 0.
    rung = bell();
    own->thread = Thread("signals", [&stopping = own->stopping, caught = std::move(caught)] {
        while (true) {
            uint64_t count = 0;
            // A read takes the whole count and resets it to 0. So two signals that arrive before
            // it lead to one call.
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
    // The order matters: first new signals stop ringing, then the flag is set, and only then the
    // bell wakes the thread, which sees the flag and returns without a call.
    for (const int signal : stops) std::signal(signal, SIG_DFL);
    own->stopping = true;
    ring(0);
    own->thread.Join();
}

void IgnoreBrokenPipes() { std::signal(SIGPIPE, SIG_IGN); }

void FillStandardStreams() {
    // Going upwards, the streams below are already open, so the lowest free number is this one.
    for (int stream = STDIN_FILENO; stream <= STDERR_FILENO; stream++) {
        if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);  // gets the lowest free number
    }
}

void AllowManyFiles() {
    constexpr rlim_t enough = 65536;  // some child processes visit every possible descriptor
    rlimit files{};
    if (getrlimit(RLIMIT_NOFILE, &files) != 0 || files.rlim_cur >= enough) return;
    // A hard limit of 4096 gives 4096; one of a million gives 65536.
    files.rlim_cur = std::min(files.rlim_max, enough);
    setrlimit(RLIMIT_NOFILE, &files);
}

void ConfigureHeap() {
    constexpr int maxHeaps = 2;
    constexpr int largeBlock = 128 << 10;
    mallopt(M_ARENA_MAX, maxHeaps);
    mallopt(M_MMAP_THRESHOLD, largeBlock);  // left alone, it grows to the largest block freed
}

// Runs by the clock, since nothing reports that memory has become free.
void KeepHeapTrimmed(const Context& context) {
    while (Sleep(context, std::chrono::seconds(30))) malloc_trim(0);
}

uint32_t EffectiveUser() { return geteuid(); }

bool IsTerminal(int descriptor) { return isatty(descriptor) != 0; }

namespace {

Duration lengthOf(const timeval& time) {
    return std::chrono::seconds(time.tv_sec) + std::chrono::microseconds(time.tv_usec);
}

}  // namespace

Result<Usage> OwnUsage() {
    Usage own;
    TRY(const auto pages, files::Read("/proc/self/statm"));
    const auto numbers = Split(AsText(pages), ' ');  // all pages, those in memory, …
    const auto held = numbers.size() < 2 ? std::nullopt : ParseNumber<uint64_t>(numbers[1]);
    if (!held) return Error("/proc/self/statm: no number of pages");
    // With pages of 4096 octets, 2560 pages are 10 MiB.
    own.Memory = *held * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));

    rusage times{};
    if (getrusage(RUSAGE_SELF, &times) != 0) return system::Failed("getrusage", errno);
    own.Processor = lengthOf(times.ru_utime) + lengthOf(times.ru_stime);

    cpu_set_t allowed;
    if (sched_getaffinity(0, sizeof allowed, &allowed) == 0) own.Processors = CPU_COUNT(&allowed);
    return own;
}

Result<std::unique_ptr<AsOwner>> AsOwner::Of(const std::string& folder) {
    TRY(const auto about, system::Stat(folder));
    if (geteuid() != 0 || about.stx_uid == 0) return std::unique_ptr<AsOwner>();

    // Made before the first change, so that it records the old groups. If a step below fails, its
    // destructor takes back those that worked.
    std::unique_ptr<AsOwner> acting(new AsOwner);
    // The user comes last, since that user may not change groups.
    if (setgroups(0, nullptr) != 0 || setegid(about.stx_gid) != 0 || seteuid(about.stx_uid) != 0) {
        const int failure = errno;
        return system::Failed("act as the owner of " + folder, failure);
    }
    return acting;
}

AsOwner::AsOwner()
    : group(getegid()), otherGroups(static_cast<size_t>(std::max(getgroups(0, nullptr), 0))) {
    // The first call, with size 0, only counted the groups; this one fetches them.
    const int count = getgroups(static_cast<int>(otherGroups.size()), otherGroups.data());
    otherGroups.resize(static_cast<size_t>(std::max(count, 0)));
}

// The user goes back first, since setting the other groups needs the superuser's rights.
AsOwner::~AsOwner() {
    // If this fails, we have fewer rights, never more.
    [[maybe_unused]] const bool restored = seteuid(0) == 0 && setegid(group) == 0 &&
                                           setgroups(otherGroups.size(), otherGroups.data()) == 0;
}

}  // namespace tarnwel::process
