// Compares our conversion of AAC to Opus with ffmpeg's.

#include "media/sound/sound.h"

#include <sys/resource.h>

#include "bench/camera/rig.h"
#include "bench/measure.h"
#include "media/fmp4/formats.h"
#include "tests/kit/ffmpeg/ffmpeg.h"

namespace tarnwel::hapcam {
namespace {

constexpr int seconds = 30;
constexpr int repeats = 10;  // for ffmpeg, whose start costs as much as a minute of sound

// User and system time together, of children that have ended and been waited for. The cost of one
// child is thus the difference between a call before it and one after it.
double childrensMicroseconds() {
    rusage used{};
    getrusage(RUSAGE_CHILDREN, &used);
    const auto of = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) * 1e6 + static_cast<double>(time.tv_usec);
    };
    return of(used.ru_utime) + of(used.ru_stime);
}

// Uses the options of a live view. Gives the lowest cost of several rounds.
double costOfFFmpeg(ByteView adts) {
    double min = 1e12;
    for (int round = 0; round < 2; round++) {
        const double before = childrensMicroseconds();
        kit::FFmpeg(
            "-f aac -i INPUT -ac 1 -c:a libopus -application voip -b:a 24k -frame_duration 20 -f "
            "ogg",
            adts);
        min = std::min(min, childrensMicroseconds() - before);
    }
    return min;
}

// Splits the stream without copying, so the views last only as long as adts. Each keeps its
// header, from which the converter learns the format.
std::vector<ByteView> framesOf(ByteView adts) {
    std::vector<ByteView> frames;
    // The step runs after the body, so there is a last frame whose size it can skip.
    for (; !adts.empty(); adts = adts.subspan(frames.back().size())) {
        const ByteView payload = fmp4::ParseADTS(adts).value().Payload;
        frames.emplace_back(adts.data(), payload.data() + payload.size());
    }
    return frames;
}

}  // namespace

void measureSound() {
    for (const int rate : {16'000, 48'000}) {
        const Bytes adts = kit::FFmpeg(
            Format("-f lavfi -i aevalsrc=sin(440*2*PI*t)/4+random(0)/10:s={}:d={} -b:a {} -f adts",
                   rate, seconds, 2 * rate));
        const auto frames = framesOf(adts);
        // The converter is made inside the measured function, so its setup is part of our figure.
        const double ours = bench::CostOf(1, [&] {
            sound::Sound sound([](const Bytes&) {});
            for (const ByteView frame : frames) must(sound.Frame(frame).has_value(), "a frame");
        });
        Bytes repeated;
        for (int n = 0; n < repeats; n++) Append(repeated, adts);
        // A run costs the start plus its sound. With a start of 100 and 20 for each copy, ten
        // copies cost 300, a single frame about 100, and (300 - 100) / 10 leaves the 20.
        const double theirs = (costOfFFmpeg(repeated) - costOfFFmpeg(frames.front())) / repeats;
        // Both costs are microseconds for 30 s of sound: 60,000 / 30 / 1000 would be 2 ms for each
        // second.
        say(Format(
            "a second of AAC at {} kHz to Opus: {:.2f} ms; ffmpeg, less its start: {:.2f} ms; "
            "factor {:.2f}",
            rate / 1000, ours / seconds / 1000, theirs / seconds / 1000, ours / theirs));
    }
}

}  // namespace tarnwel::hapcam
