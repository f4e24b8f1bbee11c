/*
 * Runs ffmpeg as a child process and cuts what it writes into pictures or Opus packets. Input goes
 * from feed through a bounded queue to the thread in write. The thread in supervise reads the
 * output and hands it to the job's callback, while keepErrors remembers the last error line. When
 * the output ends or its callback fails, supervise alone settles the reason, stores it for later
 * calls of feed and reports it. Cancelling life stops all three loops.
 */
#include "media/transcode/filter.h"

#include <numeric>
#include <string_view>

#include "base/line_reader.h"
#include "base/text.h"
#include "base/utf8.h"
#include "media/rtp/nal.h"
#include "media/transcode/video.h"

namespace tarnwel::transcode {
namespace {

constexpr size_t readSize = 64 << 10;  // the capacity of a pipe
constexpr size_t maxErrorLine = 512;
// The end of ffmpeg's error line about a packet that gave no picture, in all its versions.
constexpr std::string_view undecodable = "Invalid data found when processing input";

constexpr std::string_view startCode{"\0\0\1", 3};
constexpr size_t nowhere = std::string_view::npos;

// Position of the first start code at `from` or later that is followed by a unit's first octet.
size_t findUnit(ByteView stream, size_t from) {
    // A start code at the very end doesn't count yet, because the octet that tells the unit's type
    // is still to come.
    const size_t at = AsText(stream).find(startCode, from);
    return at != nowhere && at + startCode.size() < stream.size() ? at : nowhere;
}

bool isDelimiter(ByteView stream, size_t at) {
    return rtp::h264::TypeOf(stream[at + startCode.size()]) == rtp::h264::Delimiter;
}

// A start code may have a third zero before it.
size_t withLeadingZero(ByteView stream, size_t at) {
    return at > 0 && stream[at - 1] == 0 ? at - 1 : at;
}

// Only a delimiter at the very start is cut off, up to where the next unit begins. If nothing
// follows it, nothing is delivered.
void deliverWithoutDelimiter(ByteView unit, const deliver& picture) {
    const size_t first = findUnit(unit, 0);
    if (first != nowhere && withLeadingZero(unit, first) == 0 && isDelimiter(unit, first)) {
        const size_t second = findUnit(unit, first + startCode.size());
        unit = second == nowhere ? ByteView() : unit.subspan(withLeadingZero(unit, second));
    }
    if (!unit.empty()) picture(unit);
}

// Offsets in an Ogg page's header.
constexpr size_t versionAt = 4, flagsAt = 5, headerSize = 27;
constexpr uint8_t continuedFlag = 1;
constexpr uint8_t fullSegment = 255;  // the packet continues after it

}  // namespace

void pictureReader::take(ByteView piece, const deliver& picture) {
    Append(pending, piece);
    const ByteView stream = pending;
    size_t begin = 0;
    for (size_t at; (at = findUnit(stream, searched)) != nowhere;) {
        searched = at + startCode.size();
        if (!isDelimiter(stream, at)) continue;
        const size_t end = withLeadingZero(stream, at);
        deliverWithoutDelimiter(stream.subspan(begin, end - begin), picture);
        begin = end;
    }
    if (piece.empty()) return deliverWithoutDelimiter(stream.subspan(begin), picture);

    // The piece may have ended inside a start code.
    if (searched + startCode.size() < stream.size()) searched = stream.size() - startCode.size();
    // Positions must follow the erased octets. The next search begins at most three octets before
    // the old end, so a start code split between pieces is still found, for example 00 00 at the
    // end of one and 01 09 at the beginning of the next.
    searched -= begin;
    pending.erase(pending.begin(), pending.begin() + static_cast<ptrdiff_t>(begin));
}

Result<void> oggReader::take(ByteView piece, const deliver& opus) {
    if (piece.empty() && !pending.empty()) return ErrCutShort;
    Append(pending, piece);
    size_t used = 0;
    while (true) {
        TRY(const size_t size, page(ByteView(pending).subspan(used), opus));
        if (size == 0) break;
        used += size;
    }
    pending.erase(pending.begin(), pending.begin() + static_cast<ptrdiff_t>(used));
    return {};
}

// Reads the first page and returns its size; 0 if it isn't complete.
Result<size_t> oggReader::page(ByteView octets, const deliver& opus) {
    if (octets.size() < headerSize) return 0;
    if (!AsText(octets).starts_with("OggS") || octets[versionAt] != 0) return ErrNotOgg;
    // The last octet of the fixed header counts the entries of the segment table, so with two
    // segments the content begins at 29. Nothing is consumed until the content is there as a
    // whole, because the same page is read again from its beginning with the next piece.
    size_t at = headerSize + octets[headerSize - 1];
    if (octets.size() < at) return 0;
    const ByteView segments = octets.subspan(headerSize, at - headerSize);
    if (octets.size() < std::accumulate(segments.begin(), segments.end(), at)) return 0;

    if ((octets[flagsAt] & continuedFlag) == 0) packet.clear();
    for (const uint8_t size : segments) {
        Append(packet, octets.subspan(at, size));
        at += size;
        if (size == fullSegment) continue;
        const std::string_view text = AsText(packet);
        if (!text.empty() && !text.starts_with("OpusHead") && !text.starts_with("OpusTags")) {
            opus(packet);
        }
        packet.clear();
    }
    return at;
}

bool Available() { return process::Find(program).has_value(); }

std::vector<std::string> words(std::string_view arguments) {
    const auto parts = Split(arguments, ' ');
    return {parts.begin(), parts.end()};
}

filter::filter(const Context& context, job work)
    : work(std::move(work)), life(context), queue(this->work.maxQueued) {}

Result<std::unique_ptr<filter>> filter::start(const Context& context, job work) {
    using process::Feed;
    // The object is owned before anything can fail, so on every early return its destructor
    // cancels and joins the threads that already run. They use its bare address.
    std::unique_ptr<filter> run(new filter(context, std::move(work)));
    TRY(run->child, process::Child::Start(run->life, {program, run->work.arguments, Feed::Pipe,
                                                      Feed::Pipe, Feed::Pipe}));
    const auto begin = [&](const char* name, void (filter::*loop)()) {
        return run->threads.Start(name, std::bind_front(loop, run.get()));
    };
    // The thread of supervise starts last. It alone calls the failed callback, so a failed start
    // is told only by the returned error.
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
        // This runs before the lock is taken, so the callback may call feed, which needs the same
        // mutex.
        if (work.undecoded && line->find(undecodable) != std::string::npos) work.undecoded();
        const MutexLock lock(mutex);
        lastError = *std::move(line);
    }
    errorsEnded.Set();
}

void filter::supervise() {
    const auto output = read();
    // ffmpeg may still be running here, for example when the callback refused its output, and the
    // wait below would then last as long as ffmpeg does.
    if (!output) child->Kill();
    const Error why = output ? whyEnded() : output.error();
    (void)child->Wait(life.Detached());  // it has ended or was killed: leave no zombie
    if (life.Ended()) return;
    {
        // Both change under the lock that feed holds, so feed can't meet the closed queue without
        // finding the reason first.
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
    // Even an exit with status 0 is a reason to report. For any other end, the error line is read
    // only after keepErrors has finished, or the line that explains it might be missed.
    const auto exit = child->Wait(life);
    if (exit) return Error("ffmpeg stopped");
    (void)errorsEnded.Wait(life);
    const MutexLock lock(mutex);
    const std::string line = OneLine(lastError);
    return Error(Format("ffmpeg: {}{}{}", exit.error(), line.empty() ? "" : ": ", line),
                 exit.error());
}

}  // namespace tarnwel::transcode
