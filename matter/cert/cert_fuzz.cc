#include "matter/cert/cert.h"
#include "matter/tlv/encoding.h"

using namespace tarnwel;  // NOLINT

namespace {

// A certificate that parses can be written again, and means the same.
Result<cert::Cert> parse(ByteView octets) {
    TRY(auto parsed, cert::Cert::Parse(octets));
    const auto written = parsed.Marshal();
    if (!written) __builtin_trap();
    const auto again = cert::Cert::Parse(*written);
    if (!again || again->X509() != parsed.X509()) __builtin_trap();
    return parsed;
}

// The container at the start of the octets, or all octets if there is none.
ByteView first(ByteView octets) {
    tlv::Reader reader(octets);
    do {
        if (!reader.Next()) return octets;
    } while (reader.Depth() > 0);
    return octets.first(octets.size() - reader.Rest().size());
}

// Signs all certificates anew, since changed ones have wrong signatures. Otherwise the fuzzer would
// never get past the first checks of the root.
void verify(std::vector<cert::Cert> chain) {
    static const auto key = *crypto::P256Key::FromScalar(Bytes(32, 1));
    (void)cert::ValidateRoot(chain.front());  // with its original key and signature
    for (auto& link : chain) {
        link.PublicKey = key.Public();
        link.Sign(key);
    }
    const cert::Cert& node = chain.back();
    const bool good =
        cert::VerifyChain(node, chain.size() == 3 ? &chain[1] : nullptr, chain[0], node.Begins())
            .has_value();
    if (good && (!node.NodeID() || !node.FabricID() || node.MaySign())) __builtin_trap();
}

}  // namespace

// The input is a root, perhaps an intermediate, and a node's certificate, one after the other.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ByteView rest(data, size);
    (void)parse(rest);
    std::vector<cert::Cert> chain;
    while (!rest.empty() && chain.size() < 3) {
        const ByteView octets = first(rest);
        auto parsed = parse(octets);
        if (!parsed) return 0;
        chain.push_back(*std::move(parsed));
        rest = rest.subspan(octets.size());
    }
    if (chain.size() > 1) verify(std::move(chain));
    return 0;
}
