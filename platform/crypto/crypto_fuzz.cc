#include "platform/crypto/p256.h"
#include "platform/crypto/x509.h"

using namespace tarnwel;

// Parses what strangers send (certificates, points, signatures) and keys from damaged
// files.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const ByteView octets(data, size);
    static_cast<void>(crypto::Certificate::Parse(octets));
    static_cast<void>(crypto::Point::Parse(octets));
    static_cast<void>(crypto::P256Key::FromPem(AsText(octets)));
    if (const auto raw = crypto::SignatureFromDer(octets)) crypto::SignatureToDer(*raw);
    return 0;
}
