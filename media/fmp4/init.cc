// The initialisation segment, which describes the tracks. Its durations are zero and its sample
// tables are empty, because all samples are in the fragments.

#include <utility>

#include "media/fmp4/boxes.h"
#include "media/fmp4/muxer.h"
#include "media/rtp/nal.h"

namespace tarnwel::fmp4 {
namespace {

constexpr size_t maxParameterSetSize = 0xffff;  // its length has 16 bits
constexpr uint16_t fullVolume = 0x0100;

// Packs a whole number as 16.16 fixed point, so 72 becomes 0x00480000. `u32` keeps the low 32
// bits, so only numbers below 65536 come through whole.
Bytes fixedPoint(int64_t whole) { return u32(static_cast<uint64_t>(whole) << 16); }
// `u16` would cut a longer length without notice, so the factories below check the size of each
// set first.
Bytes sized(ByteView set) { return join({u16(set.size()), set}); }

// Nine numbers, 36 octets. The last one is in 2.30 fixed point, unlike the two ones before it, so
// its 1 is 0x40000000.
Bytes unityMatrix() {
    return join({fixedPoint(1), zeros(12), fixedPoint(1), zeros(12), u32(0x40000000)});
}

// ISO/IEC 14496-15, section 5.3.3.1. Reserved bits are ones, in this record and the next.
Bytes avcC(const SPS& info, ByteView sps, ByteView pps) {
    // The low two bits of 0xff hold the length size less one, so each NAL unit in a sample must
    // follow a length of four octets. The low five bits of 0xe1 count the SPS.
    constexpr uint8_t fourOctetLengths = 0xff, oneSPS = 0xe1;
    // Only these profiles have four more octets at the end of the record; for profile 66 it ends
    // with the PPS.
    const bool high =
        info.Profile == 100 || info.Profile == 110 || info.Profile == 122 || info.Profile == 144;
    const Bytes format = high ? Bytes{0xfd, 0xf8, 0xf8, 0} : Bytes();  // 4:2:0 in 8 bits
    return box("avcC", {Bytes{1, info.Profile, info.Compat, info.Level, fourOctetLengths, oneSPS},
                        sized(sps), u8(1), sized(pps), format});
}

// Section 8.3.3.1.
Bytes hvcC(const HEVCInfo& info, ByteView vps, ByteView sps, ByteView pps) {
    // `complete` says that no further sets of that type are in the stream, as the sample entry
    // type `hvc1` demands.
    constexpr unsigned fourOctetLengths = 3, complete = 0x80;
    // Reads `set[0]`, so a set must not be empty; `isHEVCSet` has made sure of that.
    const auto array = [](ByteView set) {
        return join({u8(complete | rtp::h265::TypeOf(set[0])), u16(1), sized(set)});
    };
    const Bytes noParallelism = {0xf0, 0, 0xfc};
    const Bytes noFrameRate = zeros(2);
    // Shares its octet with the length size: one nested sub-layer gives 8 + 4, and the 3 added
    // below makes it 0x0f.
    const unsigned layers = (info.SubLayers & 7U) << 3 | (info.Nested ? 4U : 0U);
    return box("hvcC", {u8(1), info.PTL, noParallelism, u8(0xfcU | info.Chroma),
                        u8(0xf8U | info.DepthLuma), u8(0xf8U | info.DepthChroma), noFrameRate,
                        u8(layers | fourOctetLengths), u8(3), array(vps), array(sps), array(pps)});
}

// The 1 after the six zeros is the index of the data reference, the single `url ` entry that
// `trak` writes.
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
    // 0x15 is stream type 5, for sound, shifted left by two, with the reserved lowest bit set.
    constexpr uint8_t mpeg4Audio = 0x40, audioStream = 0x15, sampleSize = 16;
    // The length is a single octet whose top bit would announce another one, so a payload must
    // stay below 128. The largest here has 25: 2 + 1 + 19 for the decoder + 3 for the sync layer.
    const auto descriptor = [](uint8_t tag, fields content) {
        const Bytes payload = join(content);
        return join({u8(tag), u8(payload.size()), payload});
    };
    // The eleven zeros are the buffer size and the two bit rates, left unstated.
    const Bytes decoder = descriptor(decoderTag, {u8(mpeg4Audio), u8(audioStream), zeros(11),
                                                  descriptor(specificTag, {format.ASC()})});
    const Bytes stream =
        descriptor(streamTag, {u16(audioTrack), u8(0), decoder, descriptor(syncLayerTag, {u8(2)})});
    return box("mp4a", {zeros(6), u16(1), zeros(8), u16(format.Channels), u16(sampleSize), zeros(4),
                        fixedPoint(format.Rate()), fullBox("esds", 0, 0, {stream})});
}

// `mediaHeader` and `sampleEntry` are finished boxes, so `trak` needn't know which kind of track
// it writes. The defaults suit the kind that has no use for a field: sound has no size, video no
// volume.
struct track {
    uint32_t id;
    uint32_t timescale;
    std::string_view handler, name;
    Bytes mediaHeader, sampleEntry;
    int width = 0, height = 0;
    uint16_t alternateGroup = 0, volume = 0;
};

Bytes trak(const track& t) {
    // The language is three letters of five bits each, counted from a = 1: "und" is 21, 14, 4,
    // which gives 0x55c4.
    constexpr uint32_t enabledInMovie = 3, sameFile = 1, undeterminedLanguage = 0x55c4;
    const Bytes tkhd =
        fullBox("tkhd", 0, enabledInMovie,
                {zeros(8), u32(t.id), zeros(18), u16(t.alternateGroup), u16(t.volume), zeros(2),
                 unityMatrix(), fixedPoint(t.width), fixedPoint(t.height)});
    const Bytes mdhd = fullBox(
        "mdhd", 0, 0, {zeros(8), u32(t.timescale), zeros(4), u16(undeterminedLanguage), zeros(2)});
    const Bytes hdlr =
        fullBox("hdlr", 0, 0, {zeros(4), AsBytes(t.handler), zeros(12), AsBytes(t.name), zeros(1)});
    // With the flag `sameFile`, the `url ` box holds no address.
    const Bytes dinf =
        box("dinf", {fullBox("dref", 0, 0, {u32(1), fullBox("url ", 0, sameFile, {})})});
    const Bytes stbl =
        box("stbl", {fullBox("stsd", 0, 0, {u32(1), t.sampleEntry}),
                     fullBox("stts", 0, 0, {zeros(4)}), fullBox("stsc", 0, 0, {zeros(4)}),
                     fullBox("stsz", 0, 0, {zeros(8)}), fullBox("stco", 0, 0, {zeros(4)})});
    return box("trak", {tkhd, box("mdia", {mdhd, hdlr, box("minf", {t.mediaHeader, dinf, stbl})})});
}

Bytes mvhd() {
    // The next track number must be above all in use; 3 is right with or without sound.
    const Bytes timescale = u32(1000), rate = fixedPoint(1), nextTrack = u32(audioTrack + 1);
    return fullBox("mvhd", 0, 0,
                   {zeros(8), timescale, zeros(4), rate, u16(fullVolume), zeros(10), unityMatrix(),
                    zeros(24), nextTrack});
}

// An H.265 NAL header has two octets. The size is tested first, so `nal[0]` exists when its type
// is read.
bool isHEVCSet(ByteView nal, uint8_t type) {
    return nal.size() >= 2 && nal.size() <= maxParameterSetSize &&
           rtp::h265::TypeOf(nal[0]) == type;
}

}  // namespace

Muxer::Muxer(bool hevc, int width, int height, Bytes configuration)
    : hevc(hevc), width(width), height(height), configuration(std::move(configuration)) {}

// `pps[0]` may be read only after the test for an empty PPS. Both sizes are checked before `avcC`
// writes them in 16 bits.
Result<Muxer> Muxer::NewMuxer(ByteView sps, ByteView pps) {
    if (pps.empty() || pps.size() > maxParameterSetSize ||
        rtp::h264::TypeOf(pps[0]) != rtp::h264::PPS) {
        return ErrNoPPS;
    }
    if (sps.size() > maxParameterSetSize) return ErrNotSPS;
    TRY(const auto info, ParseSPS(sps));
    return Muxer(false, info.Width, info.Height, avcC(info, sps, pps));
}

// If several sets are wrong, the order of the tests decides the error: VPS, then PPS, then SPS.
Result<Muxer> Muxer::NewHEVCMuxer(ByteView vps, ByteView sps, ByteView pps) {
    if (!isHEVCSet(vps, rtp::h265::VPS)) return ErrNoVPS;
    if (!isHEVCSet(pps, rtp::h265::PPS)) return ErrNoPPS;
    if (!isHEVCSet(sps, rtp::h265::SPS)) return ErrNotHEVCSPS;
    TRY(const auto info, ParseHEVCSPS(sps));
    return Muxer(true, info.Width, info.Height, hvcC(info, vps, sps, pps));
}

Bytes Muxer::Init() const {
    Bytes tracks, defaults;
    // The twelve zeros in `trex` are the default duration, size and flags of samples, so each
    // fragment has to state durations and sizes itself.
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
    // `Audio` must be set before this call for the sound to have a track. Its timescale is the
    // sample rate, so the length of a frame is a whole number.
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
    // `mvex` tells players to expect fragments; without it the empty sample tables would mean an
    // empty film.
    return join({box("ftyp", {AsBytes("iso5"), u32(0x200), AsBytes("iso5iso6mp41")}),
                 box("moov", {mvhd(), tracks, box("mvex", {defaults})})});
}

}  // namespace tarnwel::fmp4
