/*
 * Runs work in a traced child and kills it at a chosen system call that changes the disk. The
 * child stops itself first; the parent then sets its options and resumes it from one stop to the
 * next until it ends.
 */
#include "tests/kit/crash.h"

#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace tarnwel::kit {

namespace {

// Some architectures only have the newer ones.
constexpr uint64_t changes[] = {
    SYS_write,    SYS_writev, SYS_pwrite64,  SYS_renameat2, SYS_unlinkat, SYS_mkdirat,
    SYS_linkat,   SYS_fsync,  SYS_fdatasync, SYS_ftruncate, SYS_fchmod,   SYS_fchown,
#ifdef SYS_renameat
    SYS_renameat,
#endif
#ifdef SYS_rename
    SYS_rename,   SYS_unlink, SYS_rmdir,     SYS_mkdir,     SYS_link,
#endif
};

[[noreturn]] void stop(const char* what) {
    std::perror(what);
    std::abort();
}

[[noreturn]] void runTraced(const std::function<bool()>& work) {
    if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) stop("kit: ptrace");
    // Gives the parent a stop in which to set the trace options before `work` begins.
    std::raise(SIGSTOP);
    // _exit skips the exit handlers and the buffered output that the child inherited from the test
    // program.
    _exit(work() ? 0 : 1);
}

bool isAtChange(pid_t process) {
    __ptrace_syscall_info info{};
    if (ptrace(PTRACE_GET_SYSCALL_INFO, process, sizeof info, &info) <= 0) stop("kit: ptrace");
    // A call stops on entry and again on exit. Only the entry counts, so each call counts once,
    // and before it has taken effect.
    return info.op == PTRACE_SYSCALL_INFO_ENTRY &&
           std::find(std::begin(changes), std::end(changes), info.entry.nr) != std::end(changes);
}

}  // namespace

Ending KillAt(size_t call, const std::function<bool()>& work) {
    const pid_t process = fork();
    if (process < 0) stop("kit: fork");
    if (process == 0) runTraced(work);

    constexpr int atSystemCall = SIGTRAP | 0x80;  // the form of SIGTRAP with TRACESYSGOOD
    int status = 0;
    waitpid(process, &status, 0);
    ptrace(PTRACE_SETOPTIONS, process, nullptr, PTRACE_O_TRACESYSGOOD | PTRACE_O_EXITKILL);
    while (WIFSTOPPED(status)) {
        const int signal = WSTOPSIG(status);
        const bool isCall = signal == atSystemCall;
        // With `call` 2, the first change leaves 1 and the second 0, so the child dies at the
        // second.
        if (isCall && isAtChange(process) && --call == 0) kill(process, SIGKILL);
        // Stops that belong to the tracing are not passed on. Other signals are, so a crash in
        // `work` still ends the child.
        const int passed = isCall || signal == SIGSTOP ? 0 : signal;
        ptrace(PTRACE_SYSCALL, process, nullptr, passed);
        if (waitpid(process, &status, 0) != process) stop("kit: waitpid");
    }
    if (WIFSIGNALED(status)) return WTERMSIG(status) == SIGKILL ? Ending::Killed : Ending::Failed;
    return WEXITSTATUS(status) == 0 ? Ending::Succeeded : Ending::Failed;
}

}  // namespace tarnwel::kit
