// A fragment: `moof` lists the samples, `mdat` holds them, the video before the sound.

#include "media/fmp4/boxes.h"
#include "media/fmp4/muxer.h"
#include "media/rtp/rtcp.h"
#include "media/rtp/serial.h"

namespace tarnwel::fmp4 {
namespace {

constexpr uint32_t defaultDuration = rtp::VideoClockRate / 30;
constexpr uint32_t maxDuration = 10 * rtp::VideoClockRate;
constexpr uint32_t samplesPerFrame = 1024;
constexpr int64_t maxSoundDelay = rtp::VideoClockRate / 4;

// The samples of one track.
struct run {
    uint32_t track;
    uint32_t columns;  // flags for the columns of the table
    uint64_t time;
    size_t count;
    Bytes table = {};
    size_t size = 0;
    uint64_t duration = 0;

    void add(uint32_t sampleDuration, size_t sampleSize) {
        AppendBig(table, sampleDuration);
        AppendBig(table, static_cast<uint32_t>(sampleSize));
        duration += sampleDuration;
        size += sampleSize;
    }
};

constexpr uint32_t hasOffset = 0x001, hasDurations = 0x100, hasSizes = 0x200, hasFlags = 0x400;

uint32_t durationOf(std::span<const SharedUnit> units, size_t i, std::optional<uint32_t> end) {
    uint32_t duration = defaultDuration;
    if (i + 1 < units.size()) {
        duration = units[i + 1]->Time - units[i]->Time;
    } else if (end) {
        duration = *end - units[i]->Time;
    } else if (i > 0) {
        duration = units[i]->Time - units[i - 1]->Time;
    }
    return duration > maxDuration ? defaultDuration : duration;
}

// Converts times of the camera's clock to times on the video's track. Call it with times in order.
class timeline {
public:
    timeline(std::span<const SharedUnit> units, std::optional<uint32_t> end, uint64_t start)
        : units(units), end(end), shown(static_cast<int64_t>(start)) {}

    int64_t at(uint32_t time) {
        for (; current + 1 < units.size(); current++) {
            if (rtp::Ahead(time, units[current + 1]->Time) < 0) break;
            shown += durationOf(units, current, end);
        }
        const int64_t since = rtp::Ahead(time, units[current]->Time);
        return std::min(shown + since, nextPicture().value_or(INT64_MAX));
    }

    // The start of the picture after the current one.
    std::optional<int64_t> nextPicture() const {
        if (current + 1 == units.size() && !end) return {};
        return shown + durationOf(units, current, end);
    }

private:
    const std::span<const SharedUnit> units;
    const std::optional<uint32_t> end;
    size_t current = 0;
    int64_t shown;  // when `current` began
};

run videoRun(std::span<const SharedUnit> units, std::optional<uint32_t> end, uint64_t time) {
    constexpr uint32_t independent = 0x02000000, dependent = 0x01010000;
    run video{videoTrack, hasDurations | hasSizes | hasFlags, time, units.size()};
    for (size_t i = 0; i < units.size(); i++) {
        size_t size = 0;
        for (const auto& nal : units[i]->NALs) size += sizeof(uint32_t) + nal.size();
        video.add(durationOf(units, i, end), size);
        AppendBig(video.table, units[i]->Key ? independent : dependent);
    }
    return video;
}

struct placedSound {
    SharedSound frame;
    uint64_t start;  // in samples
};

// `next` is where the frame after the last one begins, if there was one. The frames' own times are
// rounded, so each begins where the one before it ends, unless some between them are lost. Sound
// that came too late for its picture is left out; otherwise all later sound would be late, too.
std::vector<placedSound> place(std::span<const SharedSound> sound, timeline pictures, uint32_t rate,
                               std::optional<uint64_t>& next) {
    const auto samples = [&](int64_t ticks) {
        return static_cast<uint64_t>(std::max<int64_t>(ticks, 0)) * rate / rtp::VideoClockRate;
    };
    std::vector<placedSound> placed;
    for (const auto& frame : sound) {
        const auto own = samples(pictures.at(frame->Time));
        if (!next || own > *next + samplesPerFrame) next = own;
        const auto following = pictures.nextPicture();
        if (following && *next > samples(*following + maxSoundDelay)) continue;
        placed.push_back({frame, *next});
        *next += samplesPerFrame;
    }
    return placed;
}

// `next` is the result of `place`.
run audioRun(std::span<const placedSound> sound, std::optional<uint64_t> next) {
    run audio{audioTrack, hasDurations | hasSizes, sound.empty() ? 0 : sound[0].start,
              sound.size()};
    for (size_t i = 0; i < sound.size(); i++) {
        const auto end = i + 1 < sound.size() ? sound[i + 1].start : *next;
        audio.add(static_cast<uint32_t>(end - sound[i].start), sound[i].frame->Raw.size());
    }
    return audio;
}

Bytes traf(const run& samples, size_t offset) {
    constexpr uint32_t offsetsFromMoof = 0x020000;
    if (samples.count == 0) return {};
    return box("traf", {fullBox("tfhd", 0, offsetsFromMoof, {u32(samples.track)}),
                        fullBox("tfdt", 1, 0, {u64(samples.time)}),
                        fullBox("trun", 0, hasOffset | samples.columns,
                                {u32(samples.count), u32(offset), samples.table})});
}

Bytes moof(uint32_t sequence, const run& video, const run& audio) {
    const auto write = [&](size_t offset) {
        return box("moof", {fullBox("mfhd", 0, 0, {u32(sequence)}), traf(video, offset),
                            traf(audio, offset + video.size)});
    };
    // The offsets count from the start of this box, whose size doesn't depend on them.
    return write(write(0).size() + boxHeaderSize);
}

Duration fromTicks(uint64_t ticks) {
    using tick = std::chrono::duration<int64_t, std::ratio<1, rtp::VideoClockRate>>;
    return std::chrono::duration_cast<Duration>(tick(static_cast<int64_t>(ticks)));
}

}  // namespace

Bytes Muxer::Fragment(std::span<const SharedUnit> units, std::optional<uint32_t> end,
                      std::span<const SharedSound> sound, WallTime now) {
    if (units.empty()) return {};
    if (!Audio) sound = {};
    const run video = videoRun(units, end, videoTime);
    const auto placed = place(sound, {units, end, videoTime}, Audio ? Audio->Rate() : 0, audioTime);
    const run audio = audioRun(placed, audioTime);
    if (++sequence == 1) {
        const uint32_t guessed = !end ? durationOf(units, units.size() - 1, end) : 0;
        start = now - fromTicks(video.duration - guessed);
    }

    Bytes out = join({hevc ? producerTime() : Bytes(), moof(sequence, video, audio),
                      u32(boxHeaderSize + video.size + audio.size), AsBytes("mdat")});
    out.reserve(out.size() + video.size + audio.size);
    for (const auto& unit : units) {
        for (const auto& nal : unit->NALs) {
            AppendBig(out, static_cast<uint32_t>(nal.size()));
            Append(out, nal);
        }
    }
    for (const auto& each : placed) Append(out, each.frame->Raw);
    videoTime += video.duration;
    return out;
}

Bytes Muxer::producerTime() const {
    const uint64_t time = rtp::NTPTime(start + fromTicks(videoTime));
    return fullBox("prft", 1, 0, {u32(videoTrack), u64(time), u64(videoTime)});
}

}  // namespace tarnwel::fmp4
