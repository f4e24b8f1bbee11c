/*
 * Reads what the headers of streams say about them: picture size and profile from H.264 and H.265
 * parameter sets, and the format of AAC sound from ADTS frames. Both SPS parsers take out the
 * escape octets and then run the bit reader through the fields in order. Every field before a
 * wanted one must be read or skipped, since nothing marks where a field begins. The reader
 * remembers its first failure, so the parsers ask for it once, before they use the values.
 */
#include "media/fmp4/formats.h"

#include <algorithm>

#include "media/rtp/nal.h"

namespace tarnwel::fmp4 {
namespace {

// Reads bits and Exp-Golomb codes. After the first failure it only gives zeros.
class bits {
public:
    explicit bits(ByteView octets) : octets(octets) {}

    // All reading goes through here, so the end of the input is checked in one place.
    bool flag() {
        if (!failure && position / 8 >= octets.size()) failure = &ErrSPSCutShort;
        if (failure) return false;
        const size_t at = position++;
        return (octets[at / 8] >> (7 - at % 8) & 1) != 0;
    }

    void skip(int count) {
        for (; count > 0; count--) flag();
    }

    // Returns less than 2^32, so that sums and small multiples can't overflow.
    int64_t ue() {
        int zeros = 0;
        // Without the check of `failure` this would not end at the end of the input, where flag()
        // keeps returning false.
        while (!flag() && !failure) {
            if (++zeros == 32) failure = &ErrNotSPS;
        }
        int64_t value = 1;
        // The bits 00101 have two zeros, so two bits follow the 1: the value is 5 and the result
        // 4.
        for (; zeros > 0; zeros--) value = value << 1 | (flag() ? 1 : 0);
        return failure ? 0 : value - 1;
    }

    // Codes 1, 2, 3, 4 stand for 1, -1, 2, -2.
    int64_t se() {
        const auto code = ue();
        return code % 2 == 1 ? (code + 1) / 2 : -code / 2;
    }

    const ErrorKind* failure = nullptr;

private:
    const ByteView octets;
    size_t position = 0;
};

// Removes each 03 that an encoder has put after two zeros, so that they don't look like a start
// code.
Bytes unescape(ByteView escaped) {
    Bytes plain;
    size_t zeros = 0;
    for (const auto octet : escaped) {
        if (zeros < 2 || octet != 3) plain.push_back(octet);
        // A dropped 03 resets the count too, so 00 00 03 00 00 03 loses both.
        zeros = octet == 0 ? zeros + 1 : 0;
    }
    return plain;
}

constexpr int64_t chroma420 = 1;
constexpr int64_t chroma422 = 2;
constexpr int64_t chroma444 = 3;

struct margins {
    int64_t horizontal = 0;  // left and right added
    int64_t vertical = 0;
};

// In pixels. The offsets count chroma samples.
margins readCropping(bits& in, int64_t chroma) {
    if (!in.flag()) return {};
    // Separate declarators are evaluated from left to right, which the arguments of a function
    // call need not be.
    const auto left = in.ue(), right = in.ue(), top = in.ue(), bottom = in.ue();
    // 4:2:0 has half the chroma samples both ways and 4:2:2 only across, so there one step is two
    // pixels.
    return {(left + right) * (chroma == chroma420 || chroma == chroma422 ? 2 : 1),
            (top + bottom) * (chroma == chroma420 ? 2 : 1)};
}

void skipScalingList(bits& in, int size) {
    int64_t scale = 8;
    // A scale of 0 ends the list early, with no further deltas in the stream.
    for (; size > 0 && scale != 0; size--) scale = (scale + in.se() + 256) % 256;
}

// Only the high profiles have a chroma format field, and more fields with it.
int64_t readChromaFormat(bits& in, uint8_t profile) {
    constexpr uint8_t high[] = {44, 83, 86, 100, 110, 118, 122, 128, 134, 135, 138, 139, 244};
    if (std::ranges::count(high, profile) == 0) return chroma420;
    const auto chroma = in.ue();
    if (chroma == chroma444) in.skip(1);  // separate_colour_plane_flag
    in.ue();                              // bit_depth_luma_minus8
    in.ue();                              // bit_depth_chroma_minus8
    in.skip(1);                           // qpprime_y_zero_transform_bypass_flag
    if (!in.flag()) return chroma;        // seq_scaling_matrix_present_flag
    // The first six lists are 4x4 and the others 8x8, of which 4:4:4 has six instead of two.
    for (int list = 0; list < (chroma == chroma444 ? 12 : 8); list++) {
        if (in.flag()) skipScalingList(in, list < 6 ? 16 : 64);
    }
    return chroma;
}

void skipPictureOrder(bits& in) {
    constexpr int64_t maxCycle = 256;
    const auto type = in.ue();
    if (type == 0) in.ue();  // log2_max_pic_order_cnt_lsb_minus4
    if (type != 1) return;
    in.skip(1);  // delta_pic_order_always_zero_flag
    in.se();     // offset_for_non_ref_pic
    in.se();     // offset_for_top_to_bottom_field
    // Broken input can give a count near 2^32; the cap bounds the loop.
    for (auto cycle = std::min(in.ue(), maxCycle); cycle > 0; cycle--) in.se();
}

// Skips the profiles and levels of the sub-layers above the first.
void skipSubLayers(bits& in, int count) {
    int present = 0;
    for (int i = 0; i < count; i++) {
        if (in.flag()) present += 88;  // a profile
        if (in.flag()) present += 8;   // a level
    }
    // The flags of all sub-layers come before their data, so the data is summed up and skipped at
    // once. The flags are padded to eight pairs: with a count of 2, 12 bits of padding follow.
    if (count > 0) in.skip(2 * (8 - count) + present);
}

}  // namespace

Result<SPS> ParseSPS(ByteView nal) {
    constexpr int64_t macroblock = 16;
    constexpr int64_t maxMacroblocks = 1025;
    // Profile, constraints and level are whole octets after the header, so they are read without
    // the bit reader.
    if (nal.size() < 4 || rtp::h264::TypeOf(nal[0]) != rtp::h264::SPS) return ErrNotSPS;
    const Bytes plain = unescape(nal.subspan(4));
    bits in(plain);
    in.ue();  // seq_parameter_set_id
    const auto chroma = readChromaFormat(in, nal[1]);
    in.ue();  // log2_max_frame_num_minus4
    skipPictureOrder(in);
    in.ue();     // max_num_ref_frames
    in.skip(1);  // gaps_in_frame_num_value_allowed_flag
    const auto columns = in.ue() + 1, rows = in.ue() + 1;
    const int fields = in.flag() ? 1 : 2;
    if (fields == 2) in.skip(1);  // mb_adaptive_frame_field_flag
    in.skip(1);                   // direct_8x8_inference_flag
    const auto crop = readCropping(in, chroma);
    if (in.failure) return *in.failure;

    // For 100x76 in 4:2:0, 7 columns make 112, less 6 * 2, and 5 rows make 80, less 2 * 2.
    const auto width = columns * macroblock - crop.horizontal;
    // With field coding, rows and cropping count for one field, so the doubling comes last.
    const auto height = fields * (rows * macroblock - crop.vertical);
    // The limit on the sides also keeps the casts to int in range.
    if (std::max(columns, rows) > maxMacroblocks || std::min(width, height) <= 0) return ErrNotSPS;
    return SPS{nal[1], nal[2], nal[3], static_cast<int>(width), static_cast<int>(height)};
}

Result<HEVCInfo> ParseHEVCSPS(ByteView nal) {
    constexpr int64_t maxSide = 16384;
    constexpr int64_t maxExtraDepth = 8;
    if (nal.size() < 3 || rtp::h265::TypeOf(nal[0]) != rtp::h265::SPS) return ErrNotHEVCSPS;
    const Bytes plain = unescape(nal.subspan(2));
    HEVCInfo info;
    // Checked here because the copy below goes around the bit reader.
    if (plain.size() < 1 + info.PTL.size()) return ErrSPSCutShort;
    info.SubLayers = static_cast<uint8_t>((plain[0] >> 1 & 7) + 1);
    info.Nested = (plain[0] & 1) != 0;
    std::copy_n(plain.begin() + 1, info.PTL.size(), info.PTL.begin());

    bits in(ByteView(plain).subspan(1 + info.PTL.size()));
    skipSubLayers(in, info.SubLayers - 1);
    in.ue();  // sps_seq_parameter_set_id
    const auto chroma = in.ue();
    if (chroma == chroma444) in.skip(1);  // separate_colour_plane_flag
    const auto width = in.ue(), height = in.ue();
    const auto crop = readCropping(in, chroma);
    const auto depthLuma = in.ue(), depthChroma = in.ue();
    if (in.failure) return *in.failure;

    // These bounds also make the narrowing casts below exact.
    if (chroma > chroma444 || std::max(depthLuma, depthChroma) > maxExtraDepth ||
        std::max(width, height) > maxSide || width <= crop.horizontal || height <= crop.vertical) {
        return ErrNotHEVCSPS;
    }
    info.Width = static_cast<int>(width - crop.horizontal);
    info.Height = static_cast<int>(height - crop.vertical);
    info.Chroma = static_cast<uint8_t>(chroma);
    info.DepthLuma = static_cast<uint8_t>(depthLuma);
    info.DepthChroma = static_cast<uint8_t>(depthChroma);
    return info;
}

uint32_t AAC::Rate() const {
    constexpr std::array<uint32_t, 13> rates = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                                22050, 16000, 12000, 11025, 8000,  7350};
    // The index has four bits in a header, and 13 to 15 have no rate.
    return RateIdx < rates.size() ? rates[RateIdx] : 0;
}

std::array<uint8_t, 2> AAC::ASC() const {
    return {static_cast<uint8_t>(Object << 3 | RateIdx >> 1),
            static_cast<uint8_t>((RateIdx & 1) << 7 | Channels << 3)};
}

// In bits: sync word 12, version 1, layer 2, no CRC 1, object 2, rate 4, private 1, channels 3,
// flags 4, length 13, buffer fullness 11, further blocks 2.
Result<ADTSFrame> ParseADTS(ByteView octets) {
    // The mask leaves out the version and CRC bits, so both values of each pass.
    if (octets.size() < 7 || octets[0] != 0xff || (octets[1] & 0xf6) != 0xf0) return ErrNotADTS;
    const size_t header = (octets[1] & 1) != 0 ? 7 : 9;
    // The length has two bits in octet 3, eight in octet 4 and three in octet 5.
    const size_t length = ReadBig<uint32_t>(octets.subspan(2)) >> 5 & 0x1fff;
    const AAC format{static_cast<uint8_t>((octets[2] >> 6) + 1),
                     static_cast<uint8_t>(octets[2] >> 2 & 15),
                     static_cast<uint8_t>((octets[2] & 1) << 2 | octets[3] >> 6)};
    if ((octets[6] & 3) != 0 || length < header || length > octets.size() || format.Rate() == 0 ||
        format.Channels == 0) {
        return ErrNotADTS;
    }
    // The payload points into `octets`, which must outlive it. A CRC is skipped with the header.
    return ADTSFrame{format, octets.subspan(header, length - header)};
}

}  // namespace tarnwel::fmp4
