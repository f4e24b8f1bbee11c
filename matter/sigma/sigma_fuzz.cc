#include "matter/sigma/message.h"
#include "matter/sigma/sigma.h"

using namespace tarnwel;

// Covers everything that handles a stranger's octets before authentication, and the contents of the
// sealed parts.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const ByteView payload(data, size);
    sigma::Responder responder({.SessionID = 1}, crypto::SystemRandom());
    responder.Handle(sigma::Sigma1Opcode, payload);

    static_cast<void>(sigma::sigma2::Unmarshal(payload));
    static_cast<void>(sigma::sigma3::Unmarshal(payload));
    static_cast<void>(sigma::sigma2Resume::Unmarshal(payload));
    if (const auto who = sigma::identity::Unmarshal(payload)) {
        static_cast<void>(cert::Cert::Parse(who->NOC));
    }
    return 0;
}
