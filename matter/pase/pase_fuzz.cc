#include "matter/pase/message.h"
#include "matter/pase/pase.h"

using namespace tarnwel;

// The first octet is the opcode of a message that a stranger sends to a device.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const ByteView payload(data + 1, size - 1);
    pase::Responder responder(
        {.Salt = Bytes(spake2p::MinSalt), .Iterations = spake2p::MinIterations, .SessionID = 1},
        crypto::SystemRandom());
    responder.Handle(data[0], payload);

    static_cast<void>(pase::pbkdfParamResponse::Unmarshal(payload));
    static_cast<void>(pase::pake1::Unmarshal(payload));
    static_cast<void>(pase::pake2::Unmarshal(payload));
    static_cast<void>(pase::pake3::Unmarshal(payload));
    return 0;
}
