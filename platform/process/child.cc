#include "platform/process/child.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "base/mutex.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/files/files.h"
#include "platform/system/shared.h"

namespace tarnwel::process {

using system::Descriptor;
using system::Failed;

namespace {

// The argument list for execve(2) and similar calls; it points into the texts.
std::vector<char*> argumentList(const std::string& program,
                                const std::vector<std::string>& arguments) {
    std::vector<char*> list{const_cast<char*>(program.c_str())};
    for (const auto& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
    list.push_back(nullptr);
    return list;
}

// This program's end of a pipe to a child, or none at all.
class pipeEnd final : public Stream {
public:
    explicit pipeEnd(Descriptor open) : pipe(std::move(open)) {
        if (!*pipe.Take()) pipe.Close();  // the command asked for none
    }

    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override {
        TRY(const size_t got, pipe.Read(context, "read from program", [&](int from) {
            return read(from, into.data(), into.size());
        }));
        if (got == 0) return ErrEnd;
        return got;
    }
    Result<void> Write(const Context& context, ByteView octets) override {
        while (!octets.empty()) {
            TRY(const size_t written, pipe.Write(context, "write to program", [&](int to) {
                return write(to, octets.data(), octets.size());
            }));
            octets = octets.subspan(written);
        }
        return {};
    }
    void Close() override { pipe.Close(); }

private:
    system::Shared pipe;
};

// How to make the child, in the form that posix_spawn needs.
class plan {
public:
    plan() {
        posix_spawn_file_actions_init(&files);
        posix_spawnattr_init(&attributes);
        sigset_t all;
        sigset_t none;
        sigfillset(&all);
        sigemptyset(&none);
        posix_spawnattr_setsigdefault(&attributes, &all);
        posix_spawnattr_setsigmask(&attributes, &none);
        // Its own group, so that Kill reaches all its processes.
        posix_spawnattr_setpgroup(&attributes, 0);
        posix_spawnattr_setflags(
            &attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETPGROUP);
    }
    ~plan() {
        posix_spawn_file_actions_destroy(&files);
        posix_spawnattr_destroy(&attributes);
    }
    plan(const plan&) = delete;
    plan& operator=(const plan&) = delete;

    // Sets one of the child's three streams. Returns our end of the pipe if it gets one.
    Result<std::unique_ptr<pipeEnd>> Feed(int stream, process::Feed feed) {
        if (feed == Feed::Nothing) {
            posix_spawn_file_actions_addopen(&files, stream, "/dev/null", O_RDWR, 0);
        }
        if (feed != Feed::Pipe) return std::make_unique<pipeEnd>(Descriptor());
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) return Failed("pipe", errno);
        const bool isInput = stream == STDIN_FILENO;
        Descriptor ours(ends[isInput ? 1 : 0]);
        theirs.emplace_back(ends[isInput ? 0 : 1]);
        fcntl(ours.Number(), F_SETFL, O_NONBLOCK);
        posix_spawn_file_actions_adddup2(&files, theirs.back().Number(), stream);
        return std::make_unique<pipeEnd>(std::move(ours));
    }

    Result<pid_t> Start(const Command& command) {
        posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
        const auto list = argumentList(command.Program, command.Arguments);
        pid_t process = 0;
        const int failure = posix_spawnp(&process, command.Program.c_str(), &files, &attributes,
                                         list.data(), environ);
        if (failure != 0) return Failed("start " + command.Program, failure);
        return process;
    }

private:
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
    std::vector<Descriptor> theirs;
};

Result<void> howItEnded(int status) {
    if (WIFSIGNALED(status)) {
        const char* name = sigdescr_np(WTERMSIG(status));
        return Error("signal: " + LowerCase(name != nullptr ? name : "unknown"),
                     std::make_shared<ExitFailure>(-1, WTERMSIG(status)));
    }
    if (WEXITSTATUS(status) == 0) return {};
    return Error(Format("exit status {}", WEXITSTATUS(status)),
                 std::make_shared<ExitFailure>(WEXITSTATUS(status), 0));
}

class child final : public Child {
public:
    child(const Context& context, pid_t process, std::unique_ptr<pipeEnd> input,
          std::unique_ptr<pipeEnd> output, std::unique_ptr<pipeEnd> errors)
        : process(process),
          ended(static_cast<int>(syscall(SYS_pidfd_open, process, 0))),
          input(std::move(input)),
          output(std::move(output)),
          errors(std::move(errors)),
          hook(context, [this] { Kill(); }) {}

    ~child() override {
        Kill();
        // Wait before the lock is taken: a process stuck in the kernel must not block callers of
        // Kill.
        siginfo_t ignored;
        while (waitid(P_PIDFD, static_cast<id_t>(ended.Number()), &ignored, WEXITED | WNOWAIT) <
                   0 &&
               errno == EINTR) {
        }
        const MutexLock lock(mutex);
        reap(0);
    }

    Stream& Input() override { return *input; }
    Stream& Output() override { return *output; }
    Stream& Errors() override { return *errors; }

    void Kill() override {
        const MutexLock lock(mutex);
        if (!outcome) kill(-process, SIGKILL);  // until then no other process can have this number
    }

    Result<void> Wait(const Context& context) override {
        if (!ended) return Failed("pidfd_open", ENOSYS);
        while (true) {
            TRY(waiting.ToRead(context, ended.Number()));
            const MutexLock lock(mutex);
            if (reap(WNOHANG)) return *outcome;
        }
    }

private:
    // Whether the process has ended; the system then forgets it. Without WNOHANG it waits for the
    // end.
    bool reap(int options) REQUIRES(mutex) {
        int status = 0;
        while (!outcome) {
            const pid_t found = waitpid(process, &status, options);
            if (found == 0) return false;
            if (found == process) outcome = howItEnded(status);
            if (found < 0 && errno != EINTR) outcome = Failed("wait for program", errno);
        }
        return true;
    }

    const pid_t process;
    const Descriptor ended;  // readable once the process has ended
    system::Readiness waiting;
    const std::unique_ptr<pipeEnd> input;
    const std::unique_ptr<pipeEnd> output;
    const std::unique_ptr<pipeEnd> errors;

    Mutex mutex;
    std::optional<Result<void>> outcome GUARDED_BY(mutex);  // set when the system has forgotten it

    const EndHook hook;  // last, so that it is destroyed before what it uses
};

}  // namespace

Result<std::unique_ptr<Child>> Child::Start(const Context& context, const Command& command) {
    if (context.Ended()) return context.Cause();
    // Our parent may have set the ends of children to be ignored. Then we would learn of none.
    std::signal(SIGCHLD, SIG_DFL);
    plan how;
    TRY(auto input, how.Feed(STDIN_FILENO, command.Input));
    TRY(auto output, how.Feed(STDOUT_FILENO, command.Output));
    TRY(auto errors, how.Feed(STDERR_FILENO, command.Errors));
    TRY(const auto process, how.Start(command));
    return std::make_unique<child>(context, process, std::move(input), std::move(output),
                                   std::move(errors));
}

namespace {

// Reads everything until the end, and keeps `max` octets.
std::string readAll(const Context& context, Stream& from, size_t max) {
    std::string text;
    std::array<uint8_t, 4096> piece;
    while (const auto got = from.Read(context, piece)) {
        text += AsText(ByteView(piece).first(std::min(*got, max - text.size())));
    }
    return text;
}

std::string lastLine(std::string_view text) {
    text = Trim(text);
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
        const auto there = files::Look(file);
        if (there && there->What == files::Kind::File && access(file.c_str(), X_OK) == 0) {
            return file;
        }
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
        close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
        std::signal(SIGPIPE, SIG_DFL);
        execv(file, arguments);
    }
    if (second <= 0) {
        const int failure = errno;
        [[maybe_unused]] const auto told = write(report, &failure, sizeof failure);
    }
    _exit(0);
}

}  // namespace

Result<void> StartDetached(const std::string& program, const std::vector<std::string>& arguments) {
    TRY(const auto file, Find(program));
    const auto list = argumentList(program, arguments);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return Failed("pipe", errno);
    const Descriptor report(ends[0]);
    Descriptor theirs(ends[1]);
    const pid_t first = fork();
    if (first < 0) return Failed("start " + program, errno);
    if (first == 0) startDetached(file.c_str(), const_cast<char**>(list.data()), theirs.Number());
    theirs.Close();
    while (waitpid(first, nullptr, 0) < 0 && errno == EINTR) {
    }
    int failure = 0;
    if (read(report.Number(), &failure, sizeof failure) != sizeof failure) return {};
    return Failed("start " + program, failure);
}

}  // namespace tarnwel::process
