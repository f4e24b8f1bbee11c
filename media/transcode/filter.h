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

std::vector<std::string> words(std::string_view arguments);  // splits at blanks

// One run of ffmpeg, with its standard input and output. Each of its three pipes has a thread, so
// that none fills up while we wait for another.
//
// Any thread may call it, but the callbacks must neither close nor destroy it.
class filter {
public:
    struct job {
        std::vector<std::string> arguments;
        size_t maxQueued;
        // Gets the output piece by piece, and an empty piece at its end. An error ends the run.
        std::function<Result<void>(ByteView)> output;
        // Called with the reason when the run has ended, except by close or with the context.
        std::function<void(const Error&)> failed;
        std::function<void()> undecoded = {};  // a piece of input gave no picture
    };

    static Result<std::unique_ptr<filter>> start(const Context& context, job work);
    ~filter() { close(); }

    // Queues input without waiting. Fails with ErrTooSlow, or with the reason why the run has
    // failed.
    Result<void> feed(ByteView input);
    // Kills ffmpeg, and waits for its end and the callbacks.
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
