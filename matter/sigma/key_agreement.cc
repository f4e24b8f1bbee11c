/*
 * Derives a shared secret from two temporary keys, then uses it to seal our identity and to open
 * and check the peer's. Agree comes first, because the sealing keys and the session keys are
 * derived from the secret it stores. Their salts also take in the fabric's IPK and a running hash
 * of the messages, so both sides must have added the same messages when they derive a key.
 * Complete comes last, since it wipes the secret. The resumption functions at the end need only a
 * stored record.
 */
#include "matter/sigma/key_agreement.h"

#include <algorithm>

#include "base/text.h"
#include "platform/crypto/cipher.h"
#include "platform/crypto/secret.h"

namespace tarnwel::sigma {
namespace {

constexpr size_t tagLength = 16;

// Checks that the certificates lead to the root of our fabric. If the clock shows a time before our
// own certificate became valid, the clock is wrong and dates are not checked.
Result<cert::Cert> checkCertificates(const identity& who, const Fabric& fabric,
                                     std::optional<WallTime> now) {
    TRY(auto node, cert::Cert::Parse(who.NOC));
    std::optional<cert::Cert> intermediate;
    if (!who.ICAC.empty()) {
        TRY(intermediate, cert::Cert::Parse(who.ICAC));
    }
    if (now && *now < fabric.Begins) now.reset();
    TRY(cert::VerifyChain(node, intermediate ? &*intermediate : nullptr, fabric.Root, now));
    // A certificate without a fabric ID counts as fabric 0. The chain alone does not settle this,
    // since one root can issue certificates for several fabrics.
    const uint64_t on = node.FabricID().value_or(0);
    if (on != fabric.FabricID) return Errorf("sigma: peer is on fabric {:016X}", on);
    return node;
}

Bytes saltOf(const nonce& initiatorRandom, const ResumptionID& id) {
    Bytes salt = Copy(initiatorRandom);
    Append(salt, id);
    return salt;
}

}  // namespace

keyAgreement::keyAgreement(crypto::Random& random) : own(crypto::P256Key::Generate(random)) {}

keyAgreement::~keyAgreement() { crypto::Wipe(secret); }

Result<void> keyAgreement::Agree(const crypto::PointOctets& peerKey) {
    auto agreed = own.SharedSecret(peerKey);
    if (!agreed) return ErrMalformed;
    const crypto::Wiper wiper(*agreed);
    peer = peerKey;
    secret = *agreed;
    return {};
}

Bytes keyAgreement::salt(const Fabric& fabric, Salt extra) const {
    Bytes all = Copy(fabric.IPK);
    for (const ByteView part : extra) Append(all, part);
    // The hash covers the messages added so far, so the same call gives another salt after the
    // next message.
    Append(all, transcript.Sum());
    return all;
}

Bytes keyAgreement::sealingKey(const Fabric& fabric, const direction& way, Salt extra) const {
    return crypto::HkdfSha256(secret, salt(fabric, extra), AsBytes(way.Name),
                              std::tuple_size_v<message::Key>);
}

Result<Bytes> keyAgreement::SealIdentity(const Fabric& fabric, const direction& to,
                                         const std::optional<ResumptionID>& resume,
                                         Salt extra) const {
    identity who{.NOC = fabric.NOC, .ICAC = fabric.ICAC.value_or(Bytes()), .Resume = resume};
    // Our key goes first here and second when the peer rebuilds the text in OpenIdentity. The
    // signature is not part of the text, so it can be filled in afterwards.
    TRY(const auto text, who.SignedText(own.Public(), peer));
    who.Signature = cert::SignRaw(fabric.Key, text);
    TRY(const auto plain, who.Marshal());
    Bytes key = sealingKey(fabric, to, extra);
    const crypto::Wiper wiper(key);
    return crypto::SealCcm(key, AsBytes(to.Nonce), plain, {}, tagLength);
}

Result<keyAgreement::Peer> keyAgreement::OpenIdentity(const Fabric& fabric, const direction& from,
                                                      ByteView sealed, std::optional<WallTime> now,
                                                      std::optional<uint64_t> wanted,
                                                      Salt extra) const {
    // Derive this before the message that holds `sealed` is added to the transcript: the sender's
    // hash could not yet include it.
    Bytes key = sealingKey(fabric, from, extra);
    const crypto::Wiper wiper(key);
    const auto plain = crypto::OpenCcm(key, AsBytes(from.Nonce), sealed, {}, tagLength);
    if (!plain) return Detailed(ErrFailed, Format("{} does not decrypt", from.Name));
    TRY(const auto who, identity::Unmarshal(*plain));
    if (from.NamesResumption && !who.Resume) return ErrMalformed;
    TRY(auto node, checkCertificates(who, fabric, now));
    const uint64_t id = node.NodeID().value_or(0);
    // Without a wanted node the ID is compared with itself, so it passes.
    if (id != wanted.value_or(id))
        return Detailed(ErrFailed, Format("responder is node {:016X}", id));
    TRY(const auto text, who.SignedText(peer, own.Public()));
    // Anybody can send a copy of a certificate; the signature shows that the peer holds its
    // private key and used it for these two temporary keys.
    if (!cert::VerifyRaw(node.PublicKey, text, who.Signature)) {
        return Detailed(ErrFailed, Format("{} signature", from.Name));
    }
    return Peer{std::move(node), who.Resume};
}

void keyAgreement::Complete(sigma::Session& session, const ResumptionID& resume) {
    // The caller sets the fabric, the peer's node ID and its CATs in the session beforehand, as
    // they are copied into the record here.
    const Fabric& fabric = *session.Fabric;
    session.Resumption = {
        .ID = resume,
        .Secret = secret,
        .FabricIndex = fabric.Index,
        .RootKey = Copy(fabric.Root.PublicKey),
        .FabricID = fabric.FabricID,
        .NodeID = fabric.NodeID,
        .PeerNodeID = session.PeerNodeID,
        .PeerCATs = session.PeerCATs,
    };
    session.Keys = message::DeriveSessionKeys(secret, salt(fabric, {}), "SessionKeys");
    crypto::Wipe(secret);
}

// The proof is the tag of a sealed empty text.
mac resumeProof::Make(const Resumption& record, const nonce& initiatorRandom,
                      const ResumptionID& id) const {
    mac result;
    Bytes key = crypto::HkdfSha256(record.Secret, saltOf(initiatorRandom, id), AsBytes(Name),
                                   sizeof result);
    const crypto::Wiper wiper(key);
    // An empty text adds no octets, so the output is the 16-octet tag alone and fills the result
    // exactly.
    const Bytes tag = *crypto::SealCcm(key, AsBytes(Nonce), {}, {}, sizeof result);
    std::ranges::copy(tag, result.begin());
    return result;
}

message::SessionKeys resumedKeys(const Resumption& record, const nonce& initiatorRandom) {
    return message::DeriveSessionKeys(record.Secret, saltOf(initiatorRandom, record.ID),
                                      "SessionResumptionKeys");
}

}  // namespace tarnwel::sigma
