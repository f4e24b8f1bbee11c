#include <cstdlib>

#include "media/aac/decoder.h"

namespace tarnwel {

// Any octets must give whole blocks or an error, both as they are and as the body of a frame.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0 || size > 8000) return 0;
    const size_t length = 7 + size - 1;
    Bytes frame = {0xff, 0xf1, static_cast<uint8_t>(0x40 | data[0] % 12 << 2)};
    AppendBig(frame, static_cast<uint32_t>(1 << 30 | length << 13 | data[0] >> 6));
    Append(frame, {data + 1, size - 1});

    aac::Decoder decoder;
    std::vector<float> samples;
    (void)decoder.Decode({data, size}, samples);
    (void)decoder.Decode(frame, samples);
    if (samples.size() % 1024 != 0) abort();
    return 0;
}

}  // namespace tarnwel
