/*
 * Starts other programs, either to collect what they print or to leave them running on their own.
 * Run drains both outputs of a child before it waits for its end, and adds the last line of the
 * errors to a failure. StartDetached forks twice, so that the program doesn't stay our child. A
 * pipe that closes by itself on a successful exec tells success from failure.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstdlib>

#include "base/text.h"
#include "base/thread.h"
#include "platform/process/child.h"
#include "platform/process/pipe.h"
#include "platform/system/error.h"

namespace tarnwel::process {

using system::Descriptor;
using system::Failed;

namespace {

// Reads everything until the end, and keeps `max` octets.
std::string readAll(const Context& context, Stream& from, size_t max) {
    std::string text;
    std::array<uint8_t, 4096> piece;
    while (const auto got = from.Read(context, piece)) {
        // Reading goes on past `max`, so that the child doesn't block on a full pipe. With a `max`
        // of 5000 and full pieces, the first adds 4096 octets, the second 904 and later ones none.
        text += AsText(ByteView(piece).first(std::min(*got, max - text.size())));
    }
    return text;
}

std::string lastLine(std::string_view text) {
    text = Trim(text);
    // Without a line break, rfind gives npos, and adding 1 wraps it to 0: the whole text.
    return std::string(text.substr(text.rfind('\n') + 1));
}

}  // namespace

Result<Finished> Run(const Context& context, const std::string& program,
                     const std::vector<std::string>& arguments, size_t max) {
    TRY(const auto child, Child::Start(context, {.Program = program,
                                                 .Arguments = arguments,
                                                 .Output = Feed::Pipe,
                                                 .Errors = Feed::Pipe}));
    Finished finished;
    {
        // Both pipes must be read at once: a child that fills one of them would wait for us, while
        // we wait for the other to end.
        const Thread errors("program errors",
                            [&] { finished.Errors = readAll(context, child->Errors(), max); });
        finished.Output = readAll(context, child->Output(), max);
    }
    const auto ended = child->Wait(context);
    if (context.Ended()) return context.Cause();
    if (ended) return finished;
    const std::string why = lastLine(finished.Errors);
    return why.empty() ? ended.error() : Error(ended.error().Text() + ": " + why, ended.error());
}

Result<std::string> Find(const std::string& program) {
    const char* path = std::getenv("PATH");
    const bool named = program.find('/') != program.npos;
    for (const auto folder : Split(named || path == nullptr ? "" : path, ':')) {
        const std::string file =
            named ? program : (folder.empty() ? "." : std::string(folder)) + "/" + program;
        struct stat about {};
        const bool found = stat(file.c_str(), &about) == 0 && S_ISREG(about.st_mode) &&
                           access(file.c_str(), X_OK) == 0;
        if (found) return file;
    }
    return Error(program + ": not on the search path", system::ErrNotFound);
}

namespace {

// Runs in the first of two new processes. The second one becomes the program; the system adopts it
// when the first ends. Only calls that are allowed after a fork in a program with threads may be
// made here.
[[noreturn]] void startDetached(const char* file, char** arguments, int report) {
    setsid();
    const pid_t second = fork();
    if (second == 0) {
        const int nothing = open("/dev/null", O_RDWR);
        for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) dup2(nothing, stream);
        // Marks instead of closing, since `report` is still needed if execv fails.
        close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
        std::signal(SIGPIPE, SIG_DFL);
        execv(file, arguments);
    }
    // Reached with 0 when execv has returned, and with -1 when the second fork failed.
    if (second <= 0) {
        const int failure = errno;
        [[maybe_unused]] const auto told = write(report, &failure, sizeof failure);
    }
    _exit(0);
}

}  // namespace

Result<void> StartDetached(const std::string& program, const std::vector<std::string>& arguments) {
    TRY(const auto file, Find(program));
    // Made before the fork, as it allocates memory.
    const auto list = argumentList(program, arguments);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return Failed("pipe", errno);
    const Descriptor report(ends[0]);
    Descriptor theirs(ends[1]);
    const pid_t first = fork();
    if (first < 0) return Failed("start " + program, errno);
    if (first == 0) startDetached(file.c_str(), const_cast<char**>(list.data()), theirs.Number());
    // While we hold a writing end, the read below can't see the pipe's end.
    theirs.Close();
    while (waitpid(first, nullptr, 0) < 0 && errno == EINTR) {
    }
    int failure = 0;
    // Nothing to read means that exec closed the last writing end.
    if (read(report.Number(), &failure, sizeof failure) != sizeof failure) return {};
    return Failed("start " + program, failure);
}

}  // namespace tarnwel::process
