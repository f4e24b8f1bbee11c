/*
 * Connects two streams in memory through two lanes, one for each direction. Write appends to the
 * out lane and waits while it is full; Read takes from the in lane and waits while it is empty.
 * The octets and flags of a lane are guarded by its Lock, and changes that could end a wait are
 * followed by a notification on Changed. Close marks both lanes, so it wakes waiting calls at
 * either end.
 */
#include "tests/kit/stream.h"

#include <algorithm>
#include <deque>

#include "base/mutex.h"

namespace tarnwel::kit {

// One direction of the connection.
struct MemoryStream::lane {
    explicit lane(size_t max) : Max(max) {}

    const size_t Max;
    Mutex Lock;
    Condition Changed;
    std::deque<uint8_t> Octets GUARDED_BY(Lock);
    bool NoMore GUARDED_BY(Lock) = false;  // the writer has closed
    bool Left GUARDED_BY(Lock) = false;    // the reader has closed
    // The most octets that one Read may take; SIZE_MAX sets no limit.
    size_t Piece GUARDED_BY(Lock) = SIZE_MAX;
};

MemoryStream::MemoryStream(std::shared_ptr<lane> in, std::shared_ptr<lane> out)
    : in(std::move(in)), out(std::move(out)) {}

MemoryStream::~MemoryStream() { Close(); }

MemoryStream::Ends MemoryStream::Pair(size_t held) {
    auto there = std::make_shared<lane>(held);
    auto back = std::make_shared<lane>(held);
    // The lanes are crossed: what the first stream writes is what the second reads, and the
    // reverse.
    return {std::unique_ptr<MemoryStream>(new MemoryStream(there, back)),
            std::unique_ptr<MemoryStream>(new MemoryStream(back, there))};
}

std::unique_ptr<MemoryStream> MemoryStream::Of(ByteView octets) {
    auto in = std::make_shared<lane>(octets.size());
    {
        MutexLock lock(in->Lock);
        in->Octets.assign(octets.begin(), octets.end());
        // With the writer already gone, Read gives ErrEnd after the last octet instead of waiting
        // for more.
        in->NoMore = true;
    }
    return std::unique_ptr<MemoryStream>(
        new MemoryStream(std::move(in), std::make_shared<lane>(SIZE_MAX)));
}

Result<size_t> MemoryStream::Read(const Context& context, std::span<uint8_t> into) {
    auto& from = *in;
    size_t count = 0;
    {
        MutexLock lock(from.Lock);
        if (!from.Changed.Wait(context, from.Lock, [&]() REQUIRES(from.Lock) {
                return !from.Octets.empty() || from.NoMore || from.Left;
            })) {
            return context.Cause();
        }
        if (from.Left) return ErrClosed;
        // Checked only after waiting and before copying, so octets left by a closed writer are
        // still delivered before the end is reported.
        if (from.Octets.empty()) return ErrEnd;
        // With room for 100 octets, 30 held and pieces of 8, this Read gives 8 and leaves 22.
        count = std::min({into.size(), from.Octets.size(), from.Piece});
        const auto end = from.Octets.begin() + static_cast<ptrdiff_t>(count);
        std::copy(from.Octets.begin(), end, into.begin());
        from.Octets.erase(from.Octets.begin(), end);
    }
    // Wakes a writer that waits for room.
    from.Changed.NotifyAll();
    return count;
}

Result<void> MemoryStream::Write(const Context& context, ByteView octets) {
    auto& to = *out;
    // Sends in parts as room appears: 10 octets through a lane of 4 go as 4, 4 and 2 if the reader
    // empties it each time. After an error, the earlier parts stay in the lane. Writing nothing
    // succeeds even on a closed stream.
    while (!octets.empty()) {
        {
            MutexLock lock(to.Lock);
            if (!to.Changed.Wait(context, to.Lock, [&]() REQUIRES(to.Lock) {
                    return to.Octets.size() < to.Max || to.NoMore || to.Left;
                })) {
                return context.Cause();
            }
            // NoMore means that this end was closed, Left that the other one was.
            if (to.NoMore) return ErrClosed;
            if (to.Left) return Error("broken pipe");
            const auto count = std::min(octets.size(), to.Max - to.Octets.size());
            to.Octets.insert(to.Octets.end(), octets.begin(),
                             octets.begin() + static_cast<ptrdiff_t>(count));
            octets = octets.subspan(count);
        }
        to.Changed.NotifyAll();
    }
    return {};
}

void MemoryStream::Close() {
    {
        // The two locks are taken one after the other, never together, so both ends can close at
        // once without a deadlock.
        MutexLock lock(in->Lock);
        in->Left = true;
    }
    in->Changed.NotifyAll();
    {
        MutexLock lock(out->Lock);
        out->NoMore = true;
    }
    out->Changed.NotifyAll();
}

void MemoryStream::SetPieces(size_t max) {
    MutexLock lock(in->Lock);
    in->Piece = max;
}

}  // namespace tarnwel::kit
