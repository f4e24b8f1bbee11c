#include <cstdlib>

#include "base/cursor.h"
#include "media/sound/sound.h"

namespace tarnwel {

// The input is a row of frames, each with its rate, its length and its body. The encoder must make
// packets of everything that the decoder gives, even from an unstable filter.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    sound::Sound sound([](const Bytes& packet) {
        if (packet.size() != 60) abort();
    });
    Cursor in({data, size});
    for (int n = 0; n < 8 && !in.AtEnd(); n++) {
        Bytes frame = {0xff, 0xf1, static_cast<uint8_t>(0x40 | in.Octet() % 12 << 2)};
        const ByteView body = in.Take(in.Octet());
        AppendBig(frame, static_cast<uint32_t>(1 << 30 | (7 + body.size()) << 13));
        Append(frame, body);
        const auto converted = sound.Frame(frame);
        if (converted) continue;
        if (Is(converted.error(), opus::ErrOverflow)) abort();
        break;
    }
    return 0;
}

}  // namespace tarnwel
