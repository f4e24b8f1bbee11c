#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/threads.h"
#include "base/wait.h"
#include "platform/process/child.h"

namespace tarnwel::transcode {

inline constexpr const char* program = "ffmpeg";

std::vector<std::string> words(std::string_view arguments);  // which blanks divide

// One run of ffmpeg between its standard input and output. Each of its three pipes has a thread, so
// that none of them fills up while we wait for another.
//
// Any thread may call it, but the callbacks may neither close nor destroy it.
class filter {
public:
    struct job {
        std::vector<std::string> arguments;
        size_t maxQueued;
        // Gets the output piece by piece, and nothing at its end. An error ends the run.
        std::function<Result<void>(ByteView)> output;
        // Why the run ended, unless that was by close or with the context.
        std::function<void(const Error&)> failed;
        std::function<void()> undecoded = {};  // a piece of input gave no picture
    };

    static Result<std::unique_ptr<filter>> start(const Context& context, job work);
    ~filter() { close(); }

    // Queues input without waiting. Gives ErrTooSlow, or why the run has failed.
    Result<void> feed(ByteView input);
    // Kills ffmpeg, whose further output nobody wants, and waits for its end and the callbacks.
    void close();

private:
    filter(const Context& context, job work);
    void write();
    void keepErrors();
    void supervise();
    Result<void> read();
    Error whyEnded();

    const job work;
    Scope life;
    std::unique_ptr<process::Child> child;
    Queue<Bytes> queue;
    Signal errorsEnded;

    Mutex mutex;
    std::string lastError GUARDED_BY(mutex);  // the last line of ffmpeg's error output
    std::optional<Error> failure GUARDED_BY(mutex);

    Threads threads;
};

}  // namespace tarnwel::transcode
