#include "platform/process/self.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "base/text.h"
#include "platform/files/files.h"
#include "platform/process/pipe.h"
#include "platform/system/error.h"

namespace tarnwel::process {

Result<std::string> OwnPath() {
    char path[PATH_MAX];
    const auto length = readlink("/proc/self/exe", path, sizeof path);
    if (length < 0) return system::Failed("readlink /proc/self/exe", errno);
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
    std::vector<char*> list;
    for (const auto& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
    list.push_back(nullptr);
    execv(path.c_str(), list.data());
    return system::Failed("start " + path, errno);
}

void FillStandardStreams() {
    for (int stream = STDIN_FILENO; stream <= STDERR_FILENO; stream++) {
        if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);  // gets the lowest free number
    }
}

void AllowManyFiles() {
    constexpr rlim_t enough = 65536;  // some child processes visit every possible descriptor
    rlimit files{};
    if (getrlimit(RLIMIT_NOFILE, &files) != 0 || files.rlim_cur >= enough) return;
    files.rlim_cur = std::min(files.rlim_max, enough);
    setrlimit(RLIMIT_NOFILE, &files);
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
    own.Memory = *held * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));

    rusage times{};
    if (getrusage(RUSAGE_SELF, &times) != 0) return system::Failed("getrusage", errno);
    own.Processor = lengthOf(times.ru_utime) + lengthOf(times.ru_stime);

    cpu_set_t allowed;
    if (sched_getaffinity(0, sizeof allowed, &allowed) == 0) own.Processors = CPU_COUNT(&allowed);
    return own;
}

}  // namespace tarnwel::process
