#include "media/aac/decoder.h"

#include <utility>

#include "media/aac/synthesis.h"

namespace tarnwel::aac {
namespace {

constexpr size_t minHeaderSize = 7;
constexpr int syncWord = 0xfff;
constexpr int lowComplexity = 1;
constexpr int mono = 1;
constexpr int crcBits = 16;

struct adtsHeader {
    bool hasCRC = false;
    int sfi = 0;  // the sampling frequency index
    size_t frameSize = 0;
    int blocks = 0;

    // The CRC comes after the positions of all blocks except the first.
    size_t size() const { return minHeaderSize + (hasCRC ? 2 * blocks : 0); }
};

//     sync(12) version(1) layer(2) no CRC(1) profile(2) frequency(4) private(1) channels(3)
//     copyright(4) frame size(13) buffer fullness(11) blocks less one(2)
Result<adtsHeader> parseADTS(ByteView octets) {
    if (octets.size() < minHeaderSize) return ErrCutShort;
    bitReader bits(octets);
    const int sync = bits.u(12);
    bits.skip(1);
    if (sync != syncWord || bits.u(2) != 0) return ErrNoSync;
    adtsHeader header{.hasCRC = !bits.flag()};
    const int profile = bits.u(2);
    header.sfi = bits.u(4);
    bits.skip(1);
    if (profile != lowComplexity || bits.u(3) != mono) return ErrUnsupported;
    bits.skip(4);
    header.frameSize = bits.u(13);
    bits.skip(11);
    header.blocks = bits.u(2) + 1;
    if (header.sfi >= std::ssize(sampleRates) || header.frameSize < header.size()) {
        return ErrMalformed;
    }
    if (header.frameSize > octets.size()) return ErrCutShort;
    return header;
}

}  // namespace

struct Decoder::state {
    int sfi = -1;
    ics channel;
    aac::synthesis synthesis;
};

Decoder::Decoder() : own(std::make_unique<state>()) {}
Decoder::~Decoder() = default;

Result<void> Decoder::Decode(ByteView frames, std::vector<float>& samples) {
    while (!frames.empty()) {
        TRY(const auto header, parseADTS(frames));
        if (std::exchange(own->sfi, header.sfi) != header.sfi) own->synthesis.reset();
        bitReader bits(frames.first(header.frameSize).subspan(header.size()));
        for (int block = 0; block < header.blocks; block++) {
            TRY(readBlock(bits, header.sfi, own->channel));
            own->synthesis.synth(own->channel, header.sfi, samples);
            if (header.hasCRC) bits.skip(crcBits);
        }
        frames = frames.subspan(header.frameSize);
    }
    return {};
}

int Decoder::SampleRate() const { return own->sfi < 0 ? 0 : sampleRates[own->sfi]; }

}  // namespace tarnwel::aac
