#include "matter/cert/cert.h"
#include "matter/cert/chain.h"

using namespace tarnwel;  // NOLINT

// What parses can be written again, and means the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto parsed = cert::Cert::Parse({data, size});
    if (!parsed) return 0;
    const auto octets = parsed->Marshal();
    if (!octets) __builtin_trap();
    const auto again = cert::Cert::Parse(*octets);
    if (!again || again->TBS() != parsed->TBS()) __builtin_trap();
    (void)parsed->X509();
    (void)cert::VerifyChain(*parsed, nullptr, *parsed, WallTime());
    return 0;
}
