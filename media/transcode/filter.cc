#include "media/transcode/filter.h"

#include "base/line_reader.h"
#include "base/text.h"
#include "base/utf8.h"
#include "media/transcode/video.h"

namespace tarnwel::transcode {
namespace {

constexpr size_t readSize = 64 << 10;  // the capacity of a pipe
constexpr size_t maxErrorLine = 512;
// The end of ffmpeg's error line about a packet that gave no picture, in all its versions.
constexpr std::string_view undecodable = "Invalid data found when processing input";

}  // namespace

bool Available() { return process::Find(program).has_value(); }

std::vector<std::string> words(std::string_view arguments) {
    const auto parts = Split(arguments, ' ');
    return {parts.begin(), parts.end()};
}

filter::filter(const Context& context, job work)
    : work(std::move(work)), life(context), queue(this->work.maxQueued) {}

Result<std::unique_ptr<filter>> filter::start(const Context& context, job work) {
    using process::Feed;
    std::unique_ptr<filter> run(new filter(context, std::move(work)));
    TRY(run->child, process::Child::Start(run->life, {program, run->work.arguments, Feed::Pipe,
                                                      Feed::Pipe, Feed::Pipe}));
    const auto begin = [&](const char* name, void (filter::*loop)()) {
        return run->threads.Start(name, std::bind_front(loop, run.get()));
    };
    if (!begin("ffmpeg input", &filter::write) || !begin("ffmpeg errors", &filter::keepErrors) ||
        !begin("ffmpeg output", &filter::supervise)) {
        return Error("transcode: couldn't start a thread");
    }
    return run;
}

Result<void> filter::feed(ByteView input) {
    Bytes copy = Copy(input);
    const MutexLock lock(mutex);
    if (life.Ended()) return {};
    if (failure) return *failure;
    if (!queue.Offer(std::move(copy))) return ErrTooSlow;
    return {};
}

void filter::close() {
    life.Cancel();
    threads.Join();
}

void filter::write() {
    while (const auto input = queue.Pop(life)) {
        if (!child->Input().Write(life, *input)) break;  // the reader finds out why
    }
}

void filter::keepErrors() {
    LineReader lines(child->Errors(), maxErrorLine);
    for (;;) {
        auto line = lines.Next(life);
        if (!line && !Is(line.error(), ErrLineTooLong)) break;
        if (!line || Trim(*line).empty()) continue;
        if (work.undecoded && line->find(undecodable) != std::string::npos) work.undecoded();
        const MutexLock lock(mutex);
        lastError = *std::move(line);
    }
    errorsEnded.Set();
}

void filter::supervise() {
    const auto output = read();
    if (!output) child->Kill();
    const Error why = output ? whyEnded() : output.error();
    (void)child->Wait(life.Detached());  // it has ended or was killed: leave no zombie
    if (life.Ended()) return;
    {
        const MutexLock lock(mutex);
        failure = why;
        queue.Close();
    }
    if (work.failed) work.failed(why);
}

Result<void> filter::read() {
    Bytes piece(readSize);
    while (!life.Ended()) {
        const auto size = child->Output().Read(life, piece);
        if (!size && Is(size.error(), ErrEnd)) return work.output({});
        if (!size) return size.error();
        TRY(work.output(ByteView(piece).first(*size)));
    }
    return life.Cause();
}

// Call this when the output has ended.
Error filter::whyEnded() {
    const auto exit = child->Wait(life);
    if (exit) return Error("ffmpeg stopped");
    (void)errorsEnded.Wait(life);
    const MutexLock lock(mutex);
    const std::string line = OneLine(lastError);
    return Error(Format("ffmpeg: {}{}{}", exit.error(), line.empty() ? "" : ": ", line),
                 exit.error());
}

}  // namespace tarnwel::transcode
