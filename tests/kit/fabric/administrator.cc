/*
 * Builds a chain of certificates in memory: a root that signs itself, an intermediate under it if
 * wanted, and nodes under the lower of the two. Each one is filled in by issue, gets its rights,
 * and is signed last, because the signature covers the other fields.
 */
#include "tests/kit/fabric/administrator.h"

#include <algorithm>

#include "platform/crypto/hash.h"

namespace tarnwel::kit {

namespace {

// The id depends on the key alone. So the AuthorityKeyID of a certificate equals the SubjectKeyID
// of its issuer, which links the chain.
cert::KeyID idOf(const crypto::PointOctets& key) {
    const auto sum = crypto::Sha1({key});
    cert::KeyID id;
    std::copy(sum.begin(), sum.end(), id.begin());
    return id;
}

// The result is neither signed nor given a key usage; the caller does both, in the reverse order.
cert::Cert issue(const cert::DN& subject, const crypto::PointOctets& key, const cert::DN& issuer,
                 const crypto::PointOctets& issuerKey) {
    cert::Cert cert;
    cert.SerialNumber = {1};
    cert.NotBefore = 1;
    cert.Subject = subject;
    cert.Issuer = issuer;
    cert.PublicKey = key;
    cert.SubjectKeyID = idOf(key);
    cert.AuthorityKeyID = idOf(issuerKey);
    return cert;
}

void mayIssue(cert::Cert& cert) {
    cert.Constraints = {.IsCA = true};
    cert.KeyUsage = cert::CertSign | cert::CrlSign;
}

}  // namespace

Administrator::Administrator(uint64_t fabric, bool withIntermediate)
    : fabric(fabric), root{crypto::P256Key::Generate(), {}} {
    const cert::DN name{{{.Type = cert::RcacAttr, .Value = 1}}};
    // The root is its own issuer, so its name and key appear on both sides.
    root.Cert = issue(name, root.Key.Public(), name, root.Key.Public());
    mayIssue(root.Cert);
    root.Cert.Sign(root.Key);
    if (!withIntermediate) return;

    const cert::DN under{{{.Type = cert::IcacAttr, .Value = 2}}};
    auto& ca = intermediate.emplace(authority{crypto::P256Key::Generate(), {}});
    ca.Cert = issue(under, ca.Key.Public(), name, root.Key.Public());
    mayIssue(ca.Cert);
    ca.Cert.Sign(root.Key);
}

Bytes Administrator::Root() const { return *root.Cert.Marshal(); }

std::optional<Bytes> Administrator::Intermediate() const {
    if (!intermediate) return std::nullopt;
    return *intermediate->Cert.Marshal();
}

Bytes Administrator::Admit(uint64_t node, const crypto::PointOctets& key,
                           const std::vector<uint32_t>& tags) const {
    cert::DN name{
        {{.Type = cert::NodeAttr, .Value = node}, {.Type = cert::FabricAttr, .Value = fabric}}};
    // Each tag becomes an attribute of its own, so a node with two tags has four attributes in its
    // name.
    for (const auto tag : tags) name.Attrs.push_back({.Type = cert::CatAttr, .Value = tag});
    // The name and key given here must belong to the authority that signs below, or the chain
    // wouldn't verify.
    auto cert = issue(name, key, issuer().Cert.Subject, issuer().Key.Public());
    cert.NotBefore = NotBefore;
    cert.Constraints.emplace();
    cert.KeyUsage = cert::DigitalSignature;
    cert.ExtKeyUsage = {2, 1};
    cert.Sign(issuer().Key);
    return *cert.Marshal();
}

}  // namespace tarnwel::kit
