/*
 * Packs encoded H.264 or H.265 video and AAC sound as fragmented MP4. The factories check the
 * parameter sets and build the decoder configuration, which `Init` later puts in the video's
 * sample entry. `Fragment` first works out a `run` of durations and sizes for each track, then
 * writes `moof` from the runs and copies the samples behind it. It carries `videoTime`,
 * `audioTime` and `sequence` from call to call, so fragments must be made in the order of the
 * stream. `Audio` decides in both `Init` and `Fragment` whether there is sound, so it has to be
 * settled before the first of them.
 */
#include "media/fmp4/muxer.h"

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "media/rtp/nal.h"
#include "media/rtp/packet.h"
#include "media/rtp/rtcp.h"

// Both segments consist of boxes (ISO/IEC 14496-12), one inside the other, written here in the way
// the standard draws them. The initialisation segment describes the tracks. Its durations are zero
// and its sample tables are empty, because all samples are in the fragments: there `moof` lists the
// samples, and `mdat` holds them, the video before the sound.

namespace tarnwel::fmp4 {
namespace {

// The track numbers link `trak` and `trex` in the initialisation segment with `tfhd` and `prft` in
// the fragments, so they must agree in all of them.
constexpr uint32_t videoTrack = 1;
constexpr uint32_t audioTrack = 2;
// Four octets of size and four of type.
constexpr size_t boxHeaderSize = 8;

using fields = std::initializer_list<ByteView>;

// The type of the number decides how many octets are written, which is why the helpers below cast
// first. The casts drop high bits without notice.
template <class Number>
Bytes big(Number value) {
    Bytes octets;
    AppendBig(octets, value);
    return octets;
}
Bytes u8(uint64_t value) { return big(static_cast<uint8_t>(value)); }
Bytes u16(uint64_t value) { return big(static_cast<uint16_t>(value)); }
Bytes u32(uint64_t value) { return big(static_cast<uint32_t>(value)); }
Bytes u64(uint64_t value) { return big(value); }
Bytes zeros(size_t count) { return Bytes(count); }

// The views in `content` often point to temporaries that live only until the caller's full
// expression ends, so the octets are copied here and a `fields` must not be kept.
Bytes join(fields content) {
    Bytes octets;
    for (const auto field : content) Append(octets, field);
    return octets;
}

// The size counts the header as well: a payload of 4 octets gives 12.
Bytes box(std::string_view type, fields content) {
    const Bytes payload = join(content);
    return join({u32(boxHeaderSize + payload.size()), AsBytes(type), payload});
}

// The version is the top octet and the flags are the other three, so flags must stay below 1 <<
// 24.
Bytes fullBox(std::string_view type, uint32_t version, uint32_t flags, fields content) {
    return box(type, {u32(version << 24 | flags), join(content)});
}

constexpr size_t maxParameterSetSize = 0xffff;  // its length has 16 bits
constexpr uint16_t fullVolume = 0x0100;

// 16.16 fixed point: 1 becomes 0x00010000. Whole numbers from 65536 up lose their high bits.
Bytes fixedPoint(int64_t whole) { return u32(static_cast<uint64_t>(whole) << 16); }
// Needs a set of at most `maxParameterSetSize` octets, or the length written would be too small.
Bytes sized(ByteView set) { return join({u16(set.size()), set}); }

// The final 1 is in 2.30 fixed point, the other two in 16.16.
Bytes unityMatrix() {
    return join({fixedPoint(1), zeros(12), fixedPoint(1), zeros(12), u32(0x40000000)});
}

// ISO/IEC 14496-15, section 5.3.3.1. Reserved bits are ones, in this record and the next.
Bytes avcC(const SPS& info, ByteView sps, ByteView pps) {
    // 0xff ends in the bits 11, the length size less one. `Fragment` writes lengths of four octets
    // to match, so change both together.
    constexpr uint8_t fourOctetLengths = 0xff, oneSPS = 0xe1;
    // The record has the extra format octets for these profiles only.
    const bool high =
        info.Profile == 100 || info.Profile == 110 || info.Profile == 122 || info.Profile == 144;
    const Bytes format = high ? Bytes{0xfd, 0xf8, 0xf8, 0} : Bytes();  // 4:2:0 in 8 bits
    return box("avcC", {Bytes{1, info.Profile, info.Compat, info.Level, fourOctetLengths, oneSPS},
                        sized(sps), u8(1), sized(pps), format});
}

// Section 8.3.3.1.
Bytes hvcC(const HEVCInfo& info, ByteView vps, ByteView sps, ByteView pps) {
    // 3 again means lengths of four octets. `complete` is the top bit of an array's first octet,
    // so a VPS, type 32, gives 0xa0.
    constexpr unsigned fourOctetLengths = 3, complete = 0x80;
    const auto array = [](ByteView set) {
        return join({u8(complete | rtp::h265::TypeOf(set[0])), u16(1), sized(set)});
    };
    const Bytes noParallelism = {0xf0, 0, 0xfc};
    const Bytes noFrameRate = zeros(2);
    // Three bits of sub-layers, then the nesting bit, then two bits for the length size.
    const unsigned layers = (info.SubLayers & 7U) << 3 | (info.Nested ? 4U : 0U);
    return box("hvcC", {u8(1), info.PTL, noParallelism, u8(0xfcU | info.Chroma),
                        u8(0xf8U | info.DepthLuma), u8(0xf8U | info.DepthChroma), noFrameRate,
                        u8(layers | fourOctetLengths), u8(3), array(vps), array(sps), array(pps)});
}

// Width and height have 16 bits each in this box, so larger values would be cut.
Bytes visualEntry(std::string_view type, int width, int height, ByteView configuration) {
    const Bytes size =
        join({big(static_cast<uint16_t>(width)), big(static_cast<uint16_t>(height))});
    const Bytes dpi = fixedPoint(72), framesPerSample = u16(1), depth = u16(24);
    return box(type, {zeros(6), u16(1), zeros(16), size, dpi, dpi, zeros(4), framesPerSample,
                      zeros(32), depth, u16(0xffff), configuration});
}

// ISO/IEC 14496-1, section 7.2.6.
Bytes audioEntry(const AAC& format) {
    constexpr uint8_t streamTag = 3, decoderTag = 4, specificTag = 5, syncLayerTag = 6;
    constexpr uint8_t mpeg4Audio = 0x40, audioStream = 0x15, sampleSize = 16;
    // Writes the length in one octet, which is enough below 128; the outermost payload here has
    // 25.
    const auto descriptor = [](uint8_t tag, fields content) {
        const Bytes payload = join(content);
        return join({u8(tag), u8(payload.size()), payload});
    };
    const Bytes decoder = descriptor(decoderTag, {u8(mpeg4Audio), u8(audioStream), zeros(11),
                                                  descriptor(specificTag, {format.ASC()})});
    const Bytes stream =
        descriptor(streamTag, {u16(audioTrack), u8(0), decoder, descriptor(syncLayerTag, {u8(2)})});
    return box("mp4a", {zeros(6), u16(1), zeros(8), u16(format.Channels), u16(sampleSize), zeros(4),
                        fixedPoint(format.Rate()), fullBox("esds", 0, 0, {stream})});
}

// Gathers what differs between video and sound, so that `trak` can write both in the same way.
struct track {
    uint32_t id;
    uint32_t timescale;
    std::string_view handler, name;
    Bytes mediaHeader, sampleEntry;
    int width = 0, height = 0;
    uint16_t alternateGroup = 0, volume = 0;
};

Bytes trak(const track& t) {
    // 3 joins two flags, 1 for enabled and 2 for used in the film.
    constexpr uint32_t enabledInMovie = 3, sameFile = 1, undeterminedLanguage = 0x55c4;
    const Bytes tkhd =
        fullBox("tkhd", 0, enabledInMovie,
                {zeros(8), u32(t.id), zeros(18), u16(t.alternateGroup), u16(t.volume), zeros(2),
                 unityMatrix(), fixedPoint(t.width), fixedPoint(t.height)});
    const Bytes mdhd = fullBox(
        "mdhd", 0, 0, {zeros(8), u32(t.timescale), zeros(4), u16(undeterminedLanguage), zeros(2)});
    const Bytes hdlr =
        fullBox("hdlr", 0, 0, {zeros(4), AsBytes(t.handler), zeros(12), AsBytes(t.name), zeros(1)});
    const Bytes dinf =
        box("dinf", {fullBox("dref", 0, 0, {u32(1), fullBox("url ", 0, sameFile, {})})});
    // `stsz` gets eight zeros where the others get four, as it has a common sample size before its
    // count.
    const Bytes stbl =
        box("stbl", {fullBox("stsd", 0, 0, {u32(1), t.sampleEntry}),
                     fullBox("stts", 0, 0, {zeros(4)}), fullBox("stsc", 0, 0, {zeros(4)}),
                     fullBox("stsz", 0, 0, {zeros(8)}), fullBox("stco", 0, 0, {zeros(4)})});
    return box("trak", {tkhd, box("mdia", {mdhd, hdlr, box("minf", {t.mediaHeader, dinf, stbl})})});
}

Bytes mvhd() {
    const Bytes timescale = u32(1000), rate = fixedPoint(1), nextTrack = u32(audioTrack + 1);
    return fullBox("mvhd", 0, 0,
                   {zeros(8), timescale, zeros(4), rate, u16(fullVolume), zeros(10), unityMatrix(),
                    zeros(24), nextTrack});
}

// Callers rely on this before they read the first octet of a set or write its length in 16 bits.
bool isHEVCSet(ByteView nal, uint8_t type) {
    return nal.size() >= 2 && nal.size() <= maxParameterSetSize &&
           rtp::h265::TypeOf(nal[0]) == type;
}

// Stands in where the times of the pictures give no usable duration: a thirtieth of a second.
constexpr uint32_t defaultDuration = rtp::VideoClockRate / 30;
// Ten seconds. A longer step is taken for a jump of the camera's clock.
constexpr uint32_t maxDuration = 10 * rtp::VideoClockRate;
constexpr uint32_t samplesPerFrame = 1024;
// A quarter of a second, in ticks of the video's clock.
constexpr int64_t maxSoundDelay = rtp::VideoClockRate / 4;

// The samples of one track.
struct run {
    uint32_t track;
    uint32_t columns;  // flags for the columns of the table
    // When the first sample starts, in the timescale of its track.
    uint64_t time;
    size_t count;
    Bytes table = {};
    size_t size = 0;
    uint64_t duration = 0;

    // `trun` fixes the order of the columns: duration, size, flags. So the flags of a picture must
    // be appended straight after this call. `count` isn't updated here; it must equal the number
    // of calls.
    void add(uint32_t sampleDuration, size_t sampleSize) {
        AppendBig(table, sampleDuration);
        AppendBig(table, static_cast<uint32_t>(sampleSize));
        duration += sampleDuration;
        size += sampleSize;
    }
};

constexpr uint32_t hasOffset = 0x001, hasDurations = 0x100, hasSizes = 0x200, hasFlags = 0x400;

// The last picture lasts until `end` if that is known, else as long as the one before it, else the
// default. The unsigned subtraction survives a wrap of the clock: from 0xfffffff0 to 0x100 is 272.
uint32_t durationOf(std::span<const SharedUnit> units, size_t i, std::optional<uint32_t> end) {
    uint32_t duration = defaultDuration;
    if (i + 1 < units.size()) {
        duration = units[i + 1]->Time - units[i]->Time;
    } else if (end) {
        duration = *end - units[i]->Time;
    } else if (i > 0) {
        duration = units[i]->Time - units[i - 1]->Time;
    }
    // A step backwards wraps to a huge number, so this catches it as well as a long gap.
    return duration > maxDuration ? defaultDuration : duration;
}

// Converts times of the camera's clock to times on the video's track. Call it with times in order.
class timeline {
public:
    // `units` must not be empty, because `at` reads the current picture without a test.
    timeline(std::span<const SharedUnit> units, std::optional<uint32_t> end, uint64_t start)
        : units(units), end(end), shown(static_cast<int64_t>(start)) {}

    // `current` only moves forward, hence the need for order. `shown` adds up the same durations
    // that `videoRun` writes, so sound stays with its picture even where a jump of the clock was
    // replaced by the default.
    int64_t at(uint32_t time) {
        for (; current + 1 < units.size(); current++) {
            if (rtp::Ahead(time, units[current + 1]->Time) < 0) break;
            shown += durationOf(units, current, end);
        }
        // Negative for sound from before the first picture.
        const int64_t since = rtp::Ahead(time, units[current]->Time);
        // Where a gap of 20 seconds was shortened to the default, sound from 5 seconds into it
        // would land far behind the next picture; the limit holds it at that picture's start.
        return std::min(shown + since, nextPicture().value_or(INT64_MAX));
    }

    // The start of the picture after the current one.
    std::optional<int64_t> nextPicture() const {
        // Without `end` the last duration is a guess, so it sets no limit.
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
    // `dependent` also marks the picture as no sync sample, so that players don't start there.
    constexpr uint32_t independent = 0x02000000, dependent = 0x01010000;
    run video{videoTrack, hasDurations | hasSizes | hasFlags, time, units.size()};
    for (size_t i = 0; i < units.size(); i++) {
        size_t size = 0;
        // Must count exactly what `Fragment` writes: NAL units of 10 and 100 octets make 118.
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
    // At 48000 Hz and 90000 ticks a second, 3000 ticks are 1600 samples. Negative times become 0
    // first, as the cast would make them huge.
    const auto samples = [&](int64_t ticks) {
        return static_cast<uint64_t>(std::max<int64_t>(ticks, 0)) * rate / rtp::VideoClockRate;
    };
    std::vector<placedSound> placed;
    for (const auto& frame : sound) {
        // `at` has to come before `nextPicture` below, because it moves `pictures` on to the
        // picture of this frame.
        const auto own = samples(pictures.at(frame->Time));
        // With `next` at 10240, a frame whose own time is 11264 still starts at 10240, but one at
        // 11265 counts as following a loss and starts there. An earlier time never moves `next`
        // back, so frames don't overlap.
        if (!next || own > *next + samplesPerFrame) next = own;
        const auto following = pictures.nextPicture();
        // `next` stays as it is, so the following frame gets the place of the one left out and the
        // sound catches up.
        if (following && *next > samples(*following + maxSoundDelay)) continue;
        placed.push_back({frame, *next});
        *next += samplesPerFrame;
    }
    return placed;
}

// `next` is the result of `place`.
run audioRun(std::span<const placedSound> sound, std::optional<uint64_t> next) {
    // The time 0 of an empty run is never written, since `traf` leaves such a run out.
    run audio{audioTrack, hasDurations | hasSizes, sound.empty() ? 0 : sound[0].start,
              sound.size()};
    for (size_t i = 0; i < sound.size(); i++) {
        // A gap lengthens the frame before it: with starts at 0, 1024 and 5120, the second lasts
        // 4096. The last frame ends at `next`, which has a value whenever `place` has placed a
        // frame.
        const auto end = i + 1 < sound.size() ? sound[i + 1].start : *next;
        audio.add(static_cast<uint32_t>(end - sound[i].start), sound[i].frame->Raw.size());
    }
    return audio;
}

Bytes traf(const run& samples, size_t offset) {
    constexpr uint32_t offsetsFromMoof = 0x020000;
    // `moof` thus has no `traf` for a track without samples.
    if (samples.count == 0) return {};
    return box("traf", {fullBox("tfhd", 0, offsetsFromMoof, {u32(samples.track)}),
                        fullBox("tfdt", 1, 0, {u64(samples.time)}),
                        fullBox("trun", 0, hasOffset | samples.columns,
                                {u32(samples.count), u32(offset), samples.table})});
}

Bytes moof(uint32_t sequence, const run& video, const run& audio) {
    // Called twice, first with offset 0 to measure the box. If it has 200 octets, the video starts
    // at 208, behind the header of `mdat`, and after 5000 octets of video the sound starts at
    // 5208.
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

Muxer::Muxer(bool hevc, int width, int height, Bytes configuration)
    : hevc(hevc), width(width), height(height), configuration(std::move(configuration)) {}

Result<Muxer> Muxer::NewMuxer(ByteView sps, ByteView pps) {
    if (pps.empty() || pps.size() > maxParameterSetSize ||
        rtp::h264::TypeOf(pps[0]) != rtp::h264::PPS) {
        return ErrNoPPS;
    }
    if (sps.size() > maxParameterSetSize) return ErrNotSPS;
    TRY(const auto info, ParseSPS(sps));
    return Muxer(false, info.Width, info.Height, avcC(info, sps, pps));
}

Result<Muxer> Muxer::NewHEVCMuxer(ByteView vps, ByteView sps, ByteView pps) {
    if (!isHEVCSet(vps, rtp::h265::VPS)) return ErrNoVPS;
    if (!isHEVCSet(pps, rtp::h265::PPS)) return ErrNoPPS;
    if (!isHEVCSet(sps, rtp::h265::SPS)) return ErrNotHEVCSPS;
    TRY(const auto info, ParseHEVCSPS(sps));
    return Muxer(true, info.Width, info.Height, hvcC(info, vps, sps, pps));
}

Bytes Muxer::Init() const {
    Bytes tracks, defaults;
    const auto add = [&](const track& t) {
        Append(tracks, trak(t));
        Append(defaults, fullBox("trex", 0, 0, {u32(t.id), u32(1), zeros(12)}));
    };
    add({.id = videoTrack,
         .timescale = rtp::VideoClockRate,
         .handler = "vide",
         .name = "VideoHandler",
         .mediaHeader = fullBox("vmhd", 0, 1, {zeros(8)}),
         .sampleEntry = visualEntry(hevc ? "hvc1" : "avc1", width, height, configuration),
         .width = width,
         .height = height});
    if (Audio) {
        add({.id = audioTrack,
             .timescale = Audio->Rate(),
             .handler = "soun",
             .name = "SoundHandler",
             .mediaHeader = fullBox("smhd", 0, 0, {zeros(4)}),
             .sampleEntry = audioEntry(*Audio),
             .alternateGroup = 1,
             .volume = fullVolume});
    }
    return join({box("ftyp", {AsBytes("iso5"), u32(0x200), AsBytes("iso5iso6mp41")}),
                 box("moov", {mvhd(), tracks, box("mvex", {defaults})})});
}

Bytes Muxer::Fragment(std::span<const SharedUnit> units, std::optional<uint32_t> end,
                      std::span<const SharedSound> sound, WallTime now) {
    // Leaves before any state changes, so an empty call uses up no sequence number. Sound passed
    // with it is not kept for later.
    if (units.empty()) return {};
    if (!Audio) sound = {};
    const run video = videoRun(units, end, videoTime);
    // `place` moves `audioTime` on, and `audioRun` needs the new value, so the order matters. The
    // timeline starts at the `videoTime` of this fragment, which is why that is raised only at the
    // end.
    const auto placed = place(sound, {units, end, videoTime}, Audio ? Audio->Rate() : 0, audioTime);
    const run audio = audioRun(placed, audioTime);
    if (++sequence == 1) {
        // Without `end`, `now` is taken as the time of the last picture, whose guessed duration
        // hasn't passed yet. Three pictures 3000 ticks apart have a duration of 9000, and `start`
        // lies 6000 before `now`.
        const uint32_t guessed = !end ? durationOf(units, units.size() - 1, end) : 0;
        start = now - fromTicks(video.duration - guessed);
    }

    // `producerTime` reads `start`, so it must be set by now. `prft` can stand in front because
    // offsets count from `moof`, but nothing may come between `moof` and `mdat`.
    Bytes out = join({hevc ? producerTime() : Bytes(), moof(sequence, video, audio),
                      u32(boxHeaderSize + video.size + audio.size), AsBytes("mdat")});
    out.reserve(out.size() + video.size + audio.size);
    // The samples have to follow in the order of the tables, all video first, or the offsets and
    // sizes in `moof` would point to the wrong octets.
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

// Pairs the wall time of the fragment's first picture with its time on the track. Both rest on
// `videoTime`, so they advance together from `start` and ignore later values of `now`.
Bytes Muxer::producerTime() const {
    const uint64_t time = rtp::NTPTime(start + fromTicks(videoTime));
    return fullBox("prft", 1, 0, {u32(videoTrack), u64(time), u64(videoTime)});
}

}  // namespace tarnwel::fmp4
