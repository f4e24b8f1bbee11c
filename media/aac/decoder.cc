/*
 * Turns ADTS frames into samples: Decode parses a frame's header, reads each of its blocks into
 * one ics kept in the decoder's state and passes that to synthesis, which carries the overlap from
 * block to block. Within a channel the readers must run in the order of the stream, since later
 * ones build on earlier ones: the window layout fixes the bands, the sections give these their
 * books, and the books decide which scale factors and lines are coded.
 */
#include "media/aac/decoder.h"

#include <cmath>
#include <numbers>
#include <utility>

#include "media/aac/synthesis.h"

// The syntax of ISO/IEC 14496-3, section 4.4.2. A reader past its end gives zeros, which end every
// loop or fail. So we check for an overrun only where a zero would mean "go on".

namespace tarnwel::aac {
namespace {

// The order matters, as the values are the three-bit ids in the stream, from single at 0 to end at
// 7.
enum element : uint8_t { single, pair, coupling, lowFrequency, data, programConfig, fill, end };

constexpr int escapeBook = 11;
constexpr int reservedBook = 12;
constexpr int escapeValue = 16;
// Eight ones give the largest magnitude: 16 << 8 is 4096, and twelve more bits add up to 4095,
// which makes 8191.
constexpr int maxEscapePrefix = 8;
constexpr int scaleFactorBias = 60;  // of a coded difference
constexpr int maxScaleFactor = 255;
constexpr int noiseOffset = 90;  // below the global gain
constexpr int maxShortTNSOrder = 7;

struct pulse {
    int line = 0;
    int amplitude = 0;
};
using pulses = std::array<pulse, 4>;

Result<void> icsInfo(bitReader& bits, int sfi, ics& channel) {
    if (bits.flag()) return ErrMalformed;  // reserved
    channel.seq = static_cast<windowSequence>(bits.u(2));
    channel.shape = bits.u(1);
    channel.groups = 1;
    channel.group[0].windows = 1;
    if (channel.isShort()) {
        channel.swb = tables::get().shortOffsets[sfi];
        channel.maxSfb = bits.u(4);
        // A one keeps the window in the current group, a zero opens the next. The flags 1110000
        // thus give groups of 4, 1, 1, 1 and 1 windows.
        for (int window = 1; window < shortWindows; window++) {
            if (!bits.flag()) channel.groups++;
            channel.group[channel.groups - 1].windows++;
        }
    } else {
        channel.swb = tables::get().longOffsets[sfi];
        channel.maxSfb = bits.u(6);
        if (bits.flag()) return ErrUnsupported;  // prediction
    }
    if (channel.maxSfb > channel.bandCount()) return ErrMalformed;
    return {};
}

// A section is a run of bands that share one book.
Result<void> sections(bitReader& bits, ics& channel) {
    const int lengthBits = channel.isShort() ? 3 : 5;
    const int goesOn = (1 << lengthBits) - 1;
    for (auto& group : std::span(channel.group).first(channel.groups)) {
        for (int band = 0; band < channel.maxSfb;) {
            const int book = bits.u(4);
            int sectionEnd = band;
            // A length with all bits set is added and followed by another: in a long window 31 and
            // then 4 make 35 bands.
            for (int step = goesOn; step == goesOn; sectionEnd += step) step = bits.u(lengthBits);
            // Past the end each length reads as zero, so band would stand still and the outer loop
            // would not finish; the check for an overrun ends it.
            if (book == reservedBook || sectionEnd > channel.maxSfb || bits.overrun()) {
                return ErrMalformed;
            }
            for (; band < sectionEnd; band++) group.bands[band].book = book;
        }
    }
    return {};
}

// Scale factors and noise energies are two chains of differences.
Result<void> scalefactors(bitReader& bits, int globalGain, ics& channel) {
    const auto difference = [&] {
        return tables::get().scaleFactors.decode(bits).front() - scaleFactorBias;
    };
    int factor = globalGain;
    int energy = globalGain - noiseOffset;
    bool firstNoise = true;
    for (auto& group : std::span(channel.group).first(channel.groups)) {
        for (auto& band : std::span(group.bands).first(channel.maxSfb)) {
            if (band.book > noiseBook) return ErrUnsupported;  // intensity stereo
            if (band.book == noiseBook) {
                energy += std::exchange(firstNoise, false) ? bits.u(9) - 256 : difference();
                band.sf = energy;
            } else if (band.book != zeroBook) {
                factor += difference();
                // The synthesis uses the factor as an index into its gains, so it must stay in
                // range. Energies need no such check, as noise() clamps them.
                if (factor < 0 || factor > maxScaleFactor) return ErrMalformed;
                band.sf = factor;
            }
        }
    }
    return {};
}

Result<pulses> pulseData(bitReader& bits, const ics& channel) {
    pulses found{};
    if (!bits.flag()) return found;
    const int count = bits.u(2) + 1;
    const int startBand = bits.u(6);
    if (channel.isShort() || startBand >= channel.bandCount()) return ErrMalformed;
    int line = channel.swb[startBand];
    for (auto& one : std::span(found).first(count)) {
        line += bits.u(5);
        if (line >= longLines) return ErrMalformed;
        one = {line, bits.u(4)};
    }
    return found;
}

// The stream has reflection coefficients, as arc sines. Each raises the predictor's order by one.
void readPredictor(bitReader& bits, int resolution, tnsFilter& filter) {
    const int width = resolution - bits.u(1);
    const double steps = 1 << (resolution - 1);
    for (int order = 1; order <= filter.order; order++) {
        int value = bits.u(width);
        // Extends the sign: with four bits, 15 becomes -1 and 8 becomes -8.
        if (value >= 1 << (width - 1)) value -= 1 << width;
        // The divisor is half a step beyond the largest value, 7 / 7.5 or -8 / 8.5 at four bits,
        // so the reflection stays strictly between -1 and 1.
        const double reflection =
            std::sin(value * std::numbers::pi / 2 / (value >= 0 ? steps - 0.5 : steps + 0.5));
        // The update mixes coefficients from both ends, so it needs the old ones; in place, the
        // second half would read values already changed.
        const auto before = filter.lpc;
        for (int i = 1; i < order; i++) filter.lpc[i] += reflection * before[order - i];
        filter.lpc[order] = reflection;
    }
}

Result<void> tnsData(bitReader& bits, ics& channel) {
    if (!bits.flag()) return {};
    const bool isShort = channel.isShort();
    for (auto& filters : std::span(channel.tns).first(isShort ? shortWindows : 1)) {
        const int count = bits.u(isShort ? 1 : 2);
        if (count == 0) continue;
        const int resolution = 3 + bits.u(1);
        for (auto& filter : std::span(filters).first(count)) {
            filter.length = bits.u(isShort ? 4 : 6);
            filter.order = bits.u(isShort ? 3 : 5);
            if (filter.order > (isShort ? maxShortTNSOrder : maxTNSOrder)) return ErrMalformed;
            // Such a filter has no further bits, but its length still counts: applyTNS moves down
            // by it to the next filter.
            if (filter.order == 0) continue;
            filter.down = bits.flag();
            readPredictor(bits, resolution, filter);
        }
    }
    return {};
}

// Reads the values of one codeword, with the signs and escapes that follow it.
bool readValues(bitReader& bits, int book, int*& line) {
    const auto& code = tables::get().spectral[book - 1];
    const auto coded = code.decode(bits);
    const std::span values(line, coded.size());
    for (const int value : coded) {
        *line++ = !code.hasSigns() && value != 0 && bits.flag() ? -value : value;
    }
    if (book != escapeBook) return true;
    for (int& value : values) {
        if (std::abs(value) != escapeValue) continue;
        int ones = 0;
        while (bits.flag()) ones++;
        // This must come before the shift and the read below, which a long run of ones would push
        // beyond an int.
        if (ones > maxEscapePrefix) return false;
        const int magnitude = (escapeValue << ones) + bits.u(4 + ones);
        value = value < 0 ? -magnitude : magnitude;
    }
    return true;
}

Result<void> spectral(bitReader& bits, const pulses& added, ics& channel) {
    int* const lines = channel.q.data();
    const bool read = channel.forEachBand([&](const ics::band& band, int begin, int end) {
        if (band.book == zeroBook || band.book == noiseBook) return true;
        for (int* line = lines + begin; line < lines + end;) {
            if (!readValues(bits, band.book, line)) return false;
        }
        return true;
    });
    if (!read) return ErrMalformed;
    // Pulses enlarge a magnitude: with an amplitude of 2, 3 becomes 5 and -3 becomes -5, while a
    // line at zero goes to -2. Unused entries have an amplitude of zero and change nothing.
    for (const auto& [line, amplitude] : added) {
        lines[line] += lines[line] > 0 ? amplitude : -amplitude;
    }
    return {};
}

Result<void> readChannel(bitReader& bits, int sfi, ics& channel) {
    // icsInfo counts the windows of each group up from zero, and filters that this block leaves
    // out must not remain from the last one.
    channel = {};
    bits.skip(4);  // the element's tag
    const int globalGain = bits.u(8);
    TRY(icsInfo(bits, sfi, channel));
    TRY(sections(bits, channel));
    TRY(scalefactors(bits, globalGain, channel));
    TRY(const auto added, pulseData(bits, channel));
    TRY(tnsData(bits, channel));
    if (bits.flag()) return ErrUnsupported;  // gain control
    return spectral(bits, added, channel);
}

void skipData(bitReader& bits) {
    bits.skip(4);
    const bool aligned = bits.flag();
    int count = bits.u(8);
    if (count == 255) count += bits.u(8);
    if (aligned) bits.align();
    bits.skip(8 * count);
}

void skipPCE(bitReader& bits) {
    bits.skip(10);
    // The number of front, side, back, low frequency, data and coupling elements, and the length of
    // each entry.
    constexpr std::pair<int, int> lists[] = {{4, 5}, {4, 5}, {4, 5}, {2, 4}, {3, 4}, {4, 5}};
    // The lists themselves come after the mixdown fields, so their bits are added up first. One
    // front element and nothing else makes 5.
    int listed = 0;
    for (const auto& [countBits, entryBits] : lists) listed += bits.u(countBits) * entryBits;
    for (const int mixdownBits : {4, 4, 3}) {
        if (bits.flag()) bits.skip(mixdownBits);
    }
    bits.skip(listed);
    bits.align();
    bits.skip(8 * bits.u(8));  // a comment
}

void skipFill(bitReader& bits) {
    int count = bits.u(4);
    // The second octet includes the 15 less one: 15 and then 1 make 15 octets, and the most is
    // 269.
    if (count == 15) count = 14 + bits.u(8);
    bits.skip(8 * count);
}

// Reads a raw data block of a stream with that sampling frequency index.
Result<void> readBlock(bitReader& bits, int sfi, ics& channel) {
    for (bool hasChannel = false;;) {
        const int id = bits.u(3);
        // Zeros past the end would read as another single element, so a missing block has to be
        // caught here.
        if (bits.overrun()) return ErrMalformed;
        switch (id) {
            case single:
                if (std::exchange(hasChannel, true)) return ErrUnsupported;
                TRY(readChannel(bits, sfi, channel));
                break;
            case data: skipData(bits); break;
            case programConfig: skipPCE(bits); break;
            case fill: skipFill(bits); break;
            case end:
                bits.align();
                if (!hasChannel) return ErrMalformed;
                return {};
            default: return ErrUnsupported;
        }
    }
}

constexpr size_t minHeaderSize = 7;
constexpr int syncWord = 0xfff;
constexpr int lowComplexity = 1;
constexpr int mono = 1;
constexpr int crcBits = 16;

// With a CRC the header grows with the number of blocks: two blocks take 7 + 4 octets, for one
// position and the CRC of two octets each.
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
    // The frame size includes the header. Requiring that much keeps the subspan in Decode valid
    // and makes each pass of its loop advance.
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
// Defined here because deleting the state needs its complete type.
Decoder::~Decoder() = default;

Result<void> Decoder::Decode(ByteView frames, std::vector<float>& samples) {
    while (!frames.empty()) {
        TRY(const auto header, parseADTS(frames));
        // The overlap of another rate must not be mixed into this one. The -1 at the start differs
        // from every index, so the first frame resets too.
        if (std::exchange(own->sfi, header.sfi) != header.sfi) own->synthesis.reset();
        bitReader bits(frames.first(header.frameSize).subspan(header.size()));
        for (int block = 0; block < header.blocks; block++) {
            TRY(readBlock(bits, header.sfi, own->channel));
            // Reached only by a block that was read to its end, so samples grows by whole blocks
            // and a failed one leaves the overlap alone.
            own->synthesis.synth(own->channel, header.sfi, samples);
            // After the last block this has no effect, as the next frame gets its own reader.
            if (header.hasCRC) bits.skip(crcBits);
        }
        frames = frames.subspan(header.frameSize);
    }
    return {};
}

int Decoder::SampleRate() const { return own->sfi < 0 ? 0 : sampleRates[own->sfi]; }

}  // namespace tarnwel::aac
