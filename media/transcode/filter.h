#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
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

// Readers of ffmpeg's output. Each takes it in pieces of any size, and an empty piece at the end.

inline constexpr ErrorKind ErrNotOgg{"transcode: not an Ogg stream"};

using deliver = std::function<void(ByteView)>;

// Splits H.264 in Annex B at its access unit delimiters, and delivers the pictures without them. So
// a picture comes out only when the next one begins.
class pictureReader {
public:
    void take(ByteView piece, const deliver& picture);

private:
    Bytes pending;
    size_t searched = 0;  // no delimiter begins before this, except the pending picture's own
};

// Takes the Opus packets out of Ogg pages (RFC 3533 and 7845), without the two header packets.
class oggReader {
public:
    Result<void> take(ByteView piece, const deliver& opus);

private:
    Result<size_t> page(ByteView octets, const deliver& opus);

    Bytes pending;  // an incomplete page
    Bytes packet;   // the part that has arrived
};

}  // namespace tarnwel::transcode
