/*
 * Feeds arbitrary octets to the header parser, then, under one GCM and one counter-mode suite,
 * aborts if they open as a frame or if sealing and opening them does not give them back.
 */
#include <cstdlib>

#include "homekit/sframe/sframe.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    using namespace tarnwel;
    using sframe::Suite;
    const ByteView frame(octets, size);
    const auto header = sframe::ParseHeader(frame);
    if (!header) return 0;
    if (header->Length > size) std::abort();
    for (const Suite suite : {Suite::Aes128GcmSha256, Suite::Aes256CtrSha512Tag80}) {
        // Taking the key ID from the input lets Open get past its key ID check and reach the
        // authentication.
        const auto key = sframe::NewKey(suite, header->KID, AsBytes("base key"));
        if (key->Open({}, frame)) std::abort();  // forged
        const auto opened = key->Open({}, key->Seal(header->Counter, {}, frame));
        if (!opened || !Equal(*opened, frame)) std::abort();
    }
    return 0;
}
