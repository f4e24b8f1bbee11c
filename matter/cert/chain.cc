/*
 * Decides whether a node certificate leads to a given root. VerifyChain first has ValidateRoot
 * accept the root by itself, then walks from the node upwards, checking each certificate's own
 * limits and its link to the next one; the types, the node's permitted uses and the fabric IDs
 * come last. The first failure ends the check and is returned. CompressedFabricID stands apart: it
 * derives a 64-bit ID from a root's key and a fabric ID.
 */
#include <algorithm>

#include "base/clock.h"
#include "base/text.h"
#include "matter/cert/cert.h"
#include "matter/cert/form.h"
#include "platform/crypto/hash.h"

namespace tarnwel::cert {

namespace {

Result<void> checkFuture(const Cert& cert) {
    for (const auto& extension : cert.FutureExtensions) {
        const auto critical = futureCritical(extension);
        // An extension that can't be parsed counts as critical, so it is refused too.
        if (!critical || *critical) {
            return Detailed(ErrUsage,
                            Format("critical extension in {} certificate", String(cert.Type())));
        }
    }
    return {};
}

bool has(const std::optional<std::vector<uint8_t>>& purposes, uint8_t wanted) {
    // An absent list grants nothing, so checkNode refuses a certificate without one.
    return purposes && std::find(purposes->begin(), purposes->end(), wanted) != purposes->end();
}

Result<void> checkNode(const Cert& cert) {
    if (cert.Type() != Type::Node) {
        return Detailed(ErrWrongType, Format("{} certificate as node", String(cert.Type())));
    }
    if (!cert.FabricID()) return Detailed(ErrChain, "node certificate has no fabric ID");
    const bool isCA = cert.Constraints && cert.Constraints->IsCA;
    // A missing key usage counts as 0 and fails here as well.
    if (isCA || (cert.KeyUsage.value_or(0) & DigitalSignature) == 0) {
        return Detailed(ErrUsage, "node certificate key usage");
    }
    if (!has(cert.ExtKeyUsage, ServerAuth) || !has(cert.ExtKeyUsage, ClientAuth)) {
        return Detailed(ErrUsage, "node certificate needs client and server auth");
    }
    return {};
}

// `below` counts the certificates between this one and the node's.
Result<void> checkIssuedBy(const Cert& cert, const Cert& issuer, int below) {
    const auto type = String(cert.Type());
    const auto issuerType = String(issuer.Type());
    if (cert.Issuer != issuer.Subject) {
        return Detailed(ErrChain, Format("{} issuer is not the {} subject", type, issuerType));
    }
    // The authority key ID must be present, so an issuer that has no key ID of its own can't match
    // either.
    if (!cert.AuthorityKeyID || cert.AuthorityKeyID != issuer.SubjectKeyID) {
        return Detailed(ErrChain, Format("{} authority key ID does not match", type));
    }
    if (!issuer.MaySign()) {
        return Detailed(ErrChain, Format("{} certificate may not sign certificates", issuerType));
    }
    // Constraints is read without a test, which relies on MaySign having refused an issuer that
    // has none. Under an intermediate the root is checked with `below` = 1, so a root with a
    // PathLen of 0 is refused there but may still sign a node directly.
    if (issuer.Constraints->PathLen && below > *issuer.Constraints->PathLen) {
        return Detailed(ErrChain, "path length constraint");
    }
    if (const auto good = cert.CheckSignatureFrom(issuer.PublicKey); !good) {
        return Error(Format("{}: {} certificate", good.error(), type), good.error());
    }
    return {};
}

}  // namespace

std::optional<WallTime> Today(const Clock& clock) {
    const auto time = clock.Now().Wall;
    // A clock that was never set ends up here; VerifyChain then skips the validity periods instead
    // of refusing every certificate.
    if (time < EarliestPresent) return {};
    return time;
}

Result<void> VerifyChain(const Cert& node, const Cert* intermediate, const Cert& root,
                         std::optional<WallTime> at) {
    TRY(ValidateRoot(root));

    std::vector<const Cert*> chain{&node};
    if (intermediate != nullptr) chain.push_back(intermediate);
    chain.push_back(&root);
    // With an intermediate, the node is checked against it with `below` = 0, then it against the
    // root with 1. The root is last and has no issuer to check; ValidateRoot has checked its own
    // signature.
    for (size_t i = 0; i < chain.size(); i++) {
        TRY(checkFuture(*chain[i]));
        if (at && !chain[i]->ValidAt(*at)) {
            return Detailed(ErrValidity, Format("{} certificate", String(chain[i]->Type())));
        }
        if (i + 1 < chain.size()) TRY(checkIssuedBy(*chain[i], *chain[i + 1], static_cast<int>(i)));
    }
    if (intermediate != nullptr && intermediate->Type() != Type::ICA) {
        return Detailed(ErrWrongType,
                        Format("intermediate is a {} certificate", String(intermediate->Type())));
    }
    TRY(checkNode(node));

    // checkNode has made sure that there is a fabric ID. The certificates above the node may lack
    // one, but one that is there must be the same.
    const uint64_t fabric = *node.FabricID();
    for (size_t i = 1; i < chain.size(); i++) {
        const auto other = chain[i]->FabricID();
        if (other && *other != fabric) {
            return Detailed(ErrChain, Format("{} fabric ID {:016X}, node {:016X}",
                                             String(chain[i]->Type()), *other, fabric));
        }
    }
    return {};
}

Result<void> ValidateRoot(const Cert& root) {
    if (root.Type() != Type::Root) {
        return Detailed(ErrWrongType, Format("{} certificate as root", String(root.Type())));
    }
    if (root.Issuer != root.Subject) return Detailed(ErrChain, "root is not self-issued");
    if (!root.MaySign()) return Detailed(ErrChain, "root may not sign certificates");
    // checkIssuedBy compares with the subject key ID, so a root needs one; its authority key ID
    // may be left out.
    if (!root.SubjectKeyID || (root.AuthorityKeyID && root.AuthorityKeyID != root.SubjectKeyID)) {
        return Detailed(ErrChain, "root key IDs");
    }
    TRY(checkFuture(root));
    return root.CheckSignatureFrom(root.PublicKey);
}

uint64_t CompressedFabricID(const crypto::PointOctets& rootKey, uint64_t fabric) {
    Bytes salt;
    AppendBig(salt, fabric);
    // The first octet only marks the point's format, so the key material starts after it. The salt
    // is the fabric ID with its highest octet first: fabric 1 gives seven zero octets and 01.
    const auto coordinates = ByteView(rootKey).subspan(1);
    return ReadBig<uint64_t>(
        crypto::HkdfSha256(coordinates, salt, AsBytes("CompressedFabric"), sizeof(uint64_t)));
}

}  // namespace tarnwel::cert
