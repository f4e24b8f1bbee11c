#include "matter/sigma/fabric.h"

namespace tarnwel::sigma {

Result<Fabric> NewFabric(ByteView root, const std::optional<Bytes>& icac, ByteView noc,
                         const crypto::P256Key& key, ByteView ipkEpochKey,
                         std::optional<WallTime> at) {
    TRY(auto rootCert, cert::Cert::Parse(root));
    TRY(const auto node, cert::Cert::Parse(noc));
    std::optional<cert::Cert> intermediate;
    if (icac) {
        TRY(intermediate, cert::Cert::Parse(*icac));
    }
    TRY(cert::VerifyChain(node, intermediate ? &*intermediate : nullptr, rootCert, at));
    if (key.Public() != node.PublicKey) return ErrKeyMismatch;
    const uint64_t fabric = node.FabricID().value_or(0);
    const uint64_t compressed = cert::CompressedFabricID(rootCert.PublicKey, fabric);
    TRY(const auto ipk, message::GroupOperationalKey(ipkEpochKey, compressed));
    return Fabric{
        .Root = std::move(rootCert),
        .ICAC = icac,
        .NOC = Copy(noc),
        .Key = key,
        .IPK = ipk,
        .FabricID = fabric,
        .NodeID = node.NodeID().value_or(0),
        .CompressedID = compressed,
        .Begins = node.Begins(),
    };
}

crypto::Sha256Sum DestinationID(const message::Key& ipk, ByteView initiatorRandom,
                                const crypto::PointOctets& rootKey, uint64_t fabric,
                                uint64_t node) {
    Bytes numbers;
    AppendLittle(numbers, fabric);
    AppendLittle(numbers, node);
    return crypto::HmacSha256(ipk, {initiatorRandom, rootKey, numbers});
}

}  // namespace tarnwel::sigma
