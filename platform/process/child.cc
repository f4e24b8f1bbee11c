#include "platform/process/child.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <optional>

#include "base/mutex.h"
#include "base/text.h"
#include "platform/process/pipe.h"
#include "platform/system/error.h"

namespace tarnwel::process {

using system::Descriptor;
using system::Failed;

std::vector<char*> argumentList(const std::string& program,
                                const std::vector<std::string>& arguments) {
    std::vector<char*> list{const_cast<char*>(program.c_str())};
    for (const auto& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
    list.push_back(nullptr);
    return list;
}

namespace {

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

}  // namespace tarnwel::process
