#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "internal/hapcam/source.h"
#include "platform/json/value.h"

namespace tarnwel::player {

void Print(std::vector<json::Member> members);  // as one line of JSON

// Ten pictures a second, and sound at 16 kHz.
struct Footage {
    // "video" is Annex B with delimiters, "sound" ADTS, and "picture" a JPEG.
    static Result<Footage> Load(const std::string& folder, bool hevc);

    bool HEVC = false;
    std::vector<Bytes> Pictures, Sound;
    Bytes JPEG;
};

// A camera that plays the footage from the beginning, in a loop, on every stream. It prints every
// request that it gets. Any thread may call it.
class Player : public hapcam::Source {
public:
    explicit Player(Footage footage) : footage(std::move(footage)) {}

    Result<std::unique_ptr<hapcam::Stream>> Live(const Context& context,
                                                 hapcam::Sink sink) override;
    Result<Bytes> Snapshot(const Context&) override { return footage.JPEG; }

    // See tests/trial/camera.mjs.
    Result<void> Set(const std::string& name, int64_t value);

private:
    class stream;

    const Footage footage;
    std::atomic<int64_t> pause = -1, delay = 0, fail = 0, source = 1, lose = 0, pad = 0, stop = 0;
    Mutex mutex;
    Condition changed;
};

}  // namespace tarnwel::player
