/*
 * Prepares the process, runs the server and turns its result into the exit status: 0, or 1 with
 * the error on standard error. If the run ends with errRestart, the process becomes the same
 * program again, with arguments from restartArgs.
 */
#include <iostream>

#include "base/thread.h"
#include "cmd/tarnwel-server/core.h"
#include "cmd/tarnwel-server/run.h"
#include "platform/process/self.h"
#include "platform/process/terminal.h"

namespace tarnwel {
namespace {

#ifdef __OPTIMIZE__
constexpr size_t stackOfThread = 256 << 10;  // default ones would exhaust a small board
#else
constexpr size_t stackOfThread = 2 << 20;  // with sanitizers, the deepest JSON needs more than that
#endif

Result<void> runOrRestart(const std::vector<std::string>& arguments) {
    SystemClock clock;
    process::Terminal terminal;
    auto ended = run(Context::Root(clock), {arguments.begin() + 1, arguments.end()}, terminal);
    if (!ended && Is(ended.error(), errRestart)) {
        Logger(clock, {ToDescriptor(process::StandardError)}).Log("restarting");
        TRY(const auto path, process::OwnPath());
        // The run has returned by now, so its ports are free for the new start.
        return process::Become(path, restartArgs(arguments));
    }
    // Lost output only spoils a success; a failed run keeps its own error.
    if (ended && terminal.LostOutput()) return Error("can't write to standard output");
    return ended;
}

}  // namespace
}  // namespace tarnwel

int main(int count, char** words) {
    using namespace tarnwel;
    process::FillStandardStreams();
    process::ConfigureHeap();
    // Comes before the run, since it can't change threads that already exist.
    SetThreadStacks(stackOfThread);
    process::IgnoreBrokenPipes();
    process::AllowManyFiles();
    auto ended = process::ReportCrashes();
    if (ended) ended = runOrRestart({words, words + count});
    if (ended) return 0;
    std::cerr << "tarnwel-server: " << ended.error().Text() << '\n';
    return 1;
}
