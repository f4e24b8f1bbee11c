/*
 * Reads the header of an ADTS frame into an AAC format and a view of the raw frame, and turns such
 * a format into a sample rate or a two-octet AudioSpecificConfig.
 */
#include "media/fmp4/adts.h"

namespace tarnwel::fmp4 {

uint32_t AAC::Rate() const {
    constexpr std::array<uint32_t, 13> rates = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                                22050, 16000, 12000, 11025, 8000,  7350};
    return RateIdx < rates.size() ? rates[RateIdx] : 0;
}

std::array<uint8_t, 2> AAC::ASC() const {
    // Five bits of object, four of rate, four of channels and three zeros: object 2, rate 3,
    // channels 2 give 11 90.
    return {static_cast<uint8_t>(Object << 3 | RateIdx >> 1),
            static_cast<uint8_t>((RateIdx & 1) << 7 | Channels << 3)};
}

// In bits: sync word 12, version 1, layer 2, no CRC 1, object 2, rate 4, private 1, channels 3,
// flags 4, length 13, buffer fullness 11, further blocks 2.
Result<ADTSFrame> ParseADTS(ByteView octets) {
    if (octets.size() < 7 || octets[0] != 0xff || (octets[1] & 0xf6) != 0xf0) return ErrNotADTS;
    const size_t header = (octets[1] & 1) != 0 ? 7 : 9;
    // Octets 2 to 5 end five bits after the length: 50 40 01 5f gives 10.
    const size_t length = ReadBig<uint32_t>(octets.subspan(2)) >> 5 & 0x1fff;
    const AAC format{static_cast<uint8_t>((octets[2] >> 6) + 1),
                     static_cast<uint8_t>(octets[2] >> 2 & 15),
                     static_cast<uint8_t>((octets[2] & 1) << 2 | octets[3] >> 6)};
    // A length below that of the header would make the subtraction at the end wrap.
    if ((octets[6] & 3) != 0 || length < header || length > octets.size() || format.Rate() == 0 ||
        format.Channels == 0) {
        return ErrNotADTS;
    }
    return ADTSFrame{format, octets.subspan(header, length - header)};
}

}  // namespace tarnwel::fmp4
