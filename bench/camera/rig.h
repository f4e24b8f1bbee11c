/*
 * Gives the camera's measurements a common way to print, to stop on failure and to count threads,
 * and a camera source without a device. When the camera asks for live pictures, the source puts
 * the sink into a queue, from which the measurement takes it and feeds it directly.
 */
#pragma once

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "base/text.h"
#include "base/wait.h"
#include "internal/hapcam/source.h"

namespace tarnwel::hapcam {

void measureSound();
void measureRecording(const Context& context);  // measures an idle camera too, before and after

inline void say(const std::string& line) {
    std::puts(line.c_str());
    // Flushed at once, because abort need not write out what is still buffered.
    std::fflush(stdout);
}

inline void must(bool done, const char* what) {
    if (done) return;
    say(Format("failed: {}", what));
    std::abort();
}

inline long threadCount() {
    // The directory has one entry per thread, the calling one included.
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

// A driver's camera that gives its sink to the measurement.
struct source final : Source {
    struct stream final : Stream {
        explicit stream(const Context& context) : life(context) {}
        void Close() override {}
        Context Done() const override { return life; }
        void KeyFrame() override {}
        void Talk(const rtp::Packet&) override {}
        const Scope life;
    };

    Result<std::unique_ptr<Stream>> Live(const Context& context, Sink sink) override {
        // Offer does not wait: while an earlier sink is still in the queue, a new one is dropped.
        sinks.Offer(std::move(sink));
        return std::make_unique<stream>(context);
    }
    Result<Bytes> Snapshot(const Context&) override { return Bytes(50'000); }

    Queue<Sink> sinks{1};
};

}  // namespace tarnwel::hapcam
