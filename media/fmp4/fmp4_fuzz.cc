#include <cstdlib>

#include "base/cursor.h"
#include "media/fmp4/access_unit.h"
#include "media/fmp4/muxer.h"

namespace tarnwel::fmp4 {

// Uses the input as a parameter set, a frame of sound, a picture, and a row of packets with their
// lengths.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const ByteView input(data, size);
    for (const auto& muxer : {Muxer::NewMuxer(input, Bytes{0x68}),
                              Muxer::NewHEVCMuxer(Bytes{0x40, 1}, input, Bytes{0x44, 1})}) {
        if (muxer && (muxer->Width() <= 0 || muxer->Height() <= 0 || muxer->Init().empty()))
            abort();
    }
    if (const auto frame = ParseADTS(input); frame && frame->Payload.size() + 7 > size) abort();
    HEVCFrames().Unit(input, 0);

    Reorder reorder;
    Depacketizer depacketizer;
    std::vector<SharedUnit> units;
    for (Cursor in(input); !in.AtEnd();) {
        const auto packet = rtp::Parse(in.Take(in.Octet()));
        if (!packet) continue;
        reorder.Push(*packet, [&](const rtp::Packet& due) {
            auto unit = depacketizer.Push(due);
            if (!unit) return;
            if (unit->NALs.empty()) abort();
            units.push_back(std::make_shared<AccessUnit>(*std::move(unit)));
        });
    }

    // With any times and sizes, the pictures must make two boxes that fill the fragment.
    const Bytes sps = {0x67, 0x42, 0xc0, 0x0a, 0xda, 0x10, 0x9b, 0x01, 0x10};
    const Bytes fragment = Muxer::NewMuxer(sps, Bytes{0x68})->Fragment(units, {}, {}, {});
    Cursor boxes(fragment);
    for (int n = 0; n < 2 && !units.empty(); n++) boxes.Skip(boxes.Big<uint32_t>() - 4);
    if (boxes.Failed() || !boxes.AtEnd()) abort();
    return 0;
}

}  // namespace tarnwel::fmp4
