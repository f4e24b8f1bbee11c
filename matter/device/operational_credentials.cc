#include <algorithm>
#include <utility>

#include "matter/cert/cert.h"
#include "matter/cluster/toolkit.h"
#include "matter/device/core.h"

namespace tarnwel::device {

namespace {

enum Attribute : uint32_t { SupportedFabrics = 0x0002, CurrentFabricIndex = 0x0005 };
enum Command : uint32_t {
    AttestationRequest = 0x00,
    AttestationResponse = 0x01,
    CertificateChainRequest = 0x02,
    CertificateChainResponse = 0x03,
    CSRRequest = 0x04,
    CSRResponse = 0x05,
    AddNOC = 0x06,
    UpdateNOC = 0x07,
    NOCResponse = 0x08,
    UpdateFabricLabel = 0x09,
    RemoveFabric = 0x0A,
    AddTrustedRootCertificate = 0x0B,
};

constexpr size_t maxCertificateSize = 400;
constexpr size_t nonceSize = 32;
constexpr size_t maxLabelSize = 32;

enum certificateType : uint8_t { DAC = 1, PAI = 2 };

enum class verdict : uint8_t {
    OK = 0,
    InvalidPublicKey = 1,
    InvalidNodeOpID = 2,
    InvalidNOC = 3,
    MissingCSR = 4,
    TableFull = 5,
    InvalidAdminSubject = 6,
    FabricConflict = 9,
    LabelConflict = 10,
    InvalidFabricIndex = 11,
};

dm::Response nocResponse(verdict code, uint8_t fabric = 0) {
    return {NOCResponse, cluster::Struct([code, fabric](tlv::Writer& to) {
                to.Uint(0, static_cast<uint8_t>(code));
                if (fabric != 0) to.Uint(1, fabric);
            })};
}

// Proves the device genuine, and manages its identities on the fabrics.
class operationalCredentials final : public rootCluster {
public:
    using rootCluster::rootCluster;

    const dm::Info& Info() const override;
    Result<void> Read(const dm::Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                      tlv::Tag tag) override;
    Result<dm::Response> Invoke(const dm::Ctx& ctx, uint32_t command,
                                const tlv::Node& fields) override;

private:
    std::vector<Bytes> roots() REQUIRES(shared->mutex);
    bool mayGoOn(const dm::Ctx& ctx) REQUIRES(shared->mutex);
    dm::Response attested(const dm::Ctx& ctx, uint32_t response, Bytes elements) const;
    verdict check(const FabricState& next, std::shared_ptr<const sigma::Fabric>& identity)
        REQUIRES(shared->mutex);

    Result<dm::Response> attest(const dm::Ctx& ctx, cluster::Args args);
    Result<dm::Response> certificate(cluster::Args args);
    Result<dm::Response> makeKey(const dm::Ctx& ctx, cluster::Args args);
    Result<dm::Response> addRoot(const dm::Ctx& ctx, cluster::Args args);
    Result<dm::Response> addNOC(const dm::Ctx& ctx, cluster::Args args);
    Result<dm::Response> updateNOC(const dm::Ctx& ctx, cluster::Args args);
    Result<dm::Response> setLabel(const dm::Ctx& ctx, cluster::Args args);
    Result<dm::Response> removeFabric(const dm::Ctx& ctx, cluster::Args args);
};

const dm::Info& operationalCredentials::Info() const {
    using dm::Privilege;
    static const dm::Info info{
        .ID = operationalCredentialsID,
        .Attributes = {{.ID = attribute::NOCs,
                        .Read = Privilege::Administer,
                        .FabricScoped = true,
                        .List = true},
                       {.ID = attribute::Fabrics, .FabricScoped = true, .List = true},
                       {SupportedFabrics},
                       {attribute::CommissionedFabrics},
                       {.ID = attribute::TrustedRootCertificates, .List = true},
                       {CurrentFabricIndex}},
        .Commands = {{AttestationRequest, Privilege::Administer},
                     {CertificateChainRequest, Privilege::Administer},
                     {CSRRequest, Privilege::Administer},
                     {AddNOC, Privilege::Administer},
                     {.ID = UpdateNOC, .Privilege = Privilege::Administer, .FabricScoped = true},
                     {.ID = UpdateFabricLabel,
                      .Privilege = Privilege::Administer,
                      .FabricScoped = true},
                     {RemoveFabric, Privilege::Administer},
                     {AddTrustedRootCertificate, Privilege::Administer}},
        .Generated = {AttestationResponse, CertificateChainResponse, CSRResponse, NOCResponse},
    };
    return info;
}

Result<void> operationalCredentials::Read(const dm::Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                                          tlv::Tag tag) {
    const uint8_t reader = ctx.Subject.FabricIndex;
    const MutexLock lock(shared->mutex);
    const auto eachFabric = [&](auto&& write) REQUIRES(shared->mutex) {
        to.StartArray(tag);
        for (const fabric& one : shared->fabrics) {
            if (ctx.FabricFiltered && one.index() != reader) continue;
            to.StartStruct();
            write(one);
            to.Uint(fabricIndexTag, one.index());
            to.End();
        }
        to.End();
    };
    switch (attribute) {
        case attribute::NOCs:
            eachFabric([&](const fabric& one) {
                if (one.index() != reader) return;
                to.OctetString(1, one.identity->NOC);
                if (one.identity->ICAC) {
                    to.OctetString(2, *one.identity->ICAC);
                } else {
                    to.Null(2);
                }
            });
            return {};
        case attribute::Fabrics:
            eachFabric([&](const fabric& one) {
                to.OctetString(1, one.identity->Root.PublicKey);
                to.Uint(2, one.kept.VendorID);
                to.Uint(3, one.identity->FabricID);
                to.Uint(4, one.identity->NodeID);
                to.String(5, one.kept.Label);
            });
            return {};
        case SupportedFabrics: to.Uint(tag, shared->config.SupportedFabrics); return {};
        case attribute::CommissionedFabrics: to.Uint(tag, shared->fabrics.size()); return {};
        case attribute::TrustedRootCertificates:
            to.StartArray(tag);
            for (const Bytes& root : roots()) to.OctetString(tlv::Anonymous, root);
            to.End();
            return {};
        case CurrentFabricIndex: to.Uint(tag, reader); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

// Lists each root once, even when several fabrics share it.
std::vector<Bytes> operationalCredentials::roots() {
    std::vector<Bytes> list;
    const auto add = [&](const Bytes& root) {
        if (std::ranges::find(list, root) == list.end()) list.push_back(root);
    };
    for (const fabric& one : shared->fabrics) add(one.kept.Root);
    if (shared->failSafe && !shared->failSafe->root.empty()) add(shared->failSafe->root);
    return list;
}

Result<dm::Response> operationalCredentials::Invoke(const dm::Ctx& ctx, uint32_t command,
                                                    const tlv::Node& fields) {
    cluster::Args args(fields);
    switch (command) {
        case AttestationRequest: return attest(ctx, std::move(args));
        case CertificateChainRequest: return certificate(std::move(args));
        case CSRRequest: return makeKey(ctx, std::move(args));
        case AddNOC: return addNOC(ctx, std::move(args));
        case UpdateNOC: return updateNOC(ctx, std::move(args));
        case UpdateFabricLabel: return setLabel(ctx, std::move(args));
        case RemoveFabric: return removeFabric(ctx, std::move(args));
        case AddTrustedRootCertificate: return addRoot(ctx, std::move(args));
        default: return im::Status::UnsupportedCommand;
    }
}

// Signs the elements together with a secret of this session.
dm::Response operationalCredentials::attested(const dm::Ctx& ctx, uint32_t response,
                                              Bytes elements) const {
    const auto signature =
        shared->config.Attestation.Sign(elements, ctx.Session->AttestationChallenge());
    return {response, cluster::Struct([elements = std::move(elements), signature](tlv::Writer& to) {
                to.OctetString(0, elements);
                to.OctetString(1, signature);
            })};
}

Result<dm::Response> operationalCredentials::attest(const dm::Ctx& ctx, cluster::Args args) {
    const auto nonce = args.Octets(0, nonceSize, nonceSize);
    TRY(args.Err());
    if (ctx.Session == nullptr) return im::Status::Failure;
    TRY(auto elements, attest::AttestationElements(shared->config.Attestation.CD, nonce, 0));
    return attested(ctx, AttestationResponse, std::move(elements));
}

Result<dm::Response> operationalCredentials::certificate(cluster::Args args) {
    const auto type = args.Uint<uint8_t>(0);
    TRY(args.Err());
    if (type != DAC && type != PAI) return im::Status::InvalidCommand;
    const auto& own = shared->config.Attestation;
    return dm::Response{CertificateChainResponse,
                        cluster::Struct([found = type == DAC ? own.DAC : own.PAI](tlv::Writer& to) {
                            to.OctetString(0, found);
                        })};
}

// Only the fabric, or the session without one, that armed the fail-safe may continue.
bool operationalCredentials::mayGoOn(const dm::Ctx& ctx) {
    return shared->failSafe && shared->failSafe->fabric == ctx.Subject.FabricIndex;
}

Result<dm::Response> operationalCredentials::makeKey(const dm::Ctx& ctx, cluster::Args args) {
    const auto nonce = args.Octets(0, nonceSize, nonceSize);
    const bool forUpdate = args.OptBool(1);
    TRY(args.Err());
    if (ctx.Session == nullptr) return im::Status::Failure;

    const MutexLock lock(shared->mutex);
    if (!mayGoOn(ctx)) return im::Status::FailsafeRequired;
    if (forUpdate && ctx.Subject.FabricIndex == 0) return im::Status::InvalidCommand;
    if (shared->failSafe->hasNOC) return im::Status::ConstraintError;
    const auto key = attest::NewOperationalKey();
    TRY(auto elements, attest::NOCSRElements(attest::CSR(key), nonce));
    shared->failSafe->key = key;
    shared->failSafe->keyIsForUpdate = forUpdate;
    return attested(ctx, CSRResponse, std::move(elements));
}

Result<dm::Response> operationalCredentials::addRoot(const dm::Ctx& ctx, cluster::Args args) {
    const auto root = args.Octets(0, 1, maxCertificateSize);
    TRY(args.Err());
    change edit(*shared, &ctx);
    if (!mayGoOn(ctx)) return im::Status::FailsafeRequired;
    if (!shared->failSafe->root.empty() || shared->failSafe->hasNOC)
        return im::Status::ConstraintError;
    const auto parsed = cert::Cert::Parse(root);
    if (!parsed || !cert::ValidateRoot(*parsed)) return im::Status::InvalidCommand;
    shared->failSafe->root = root;
    edit.tell(operationalCredentialsID, {attribute::TrustedRootCertificates});
    return dm::Response();
}

// Checks that the fabric's authority issued the certificate for the requested key.
verdict operationalCredentials::check(const FabricState& next,
                                      std::shared_ptr<const sigma::Fabric>& identity) {
    const auto noc = cert::Cert::Parse(next.NOC);
    if (!noc || noc->Type() != cert::Type::Node) return verdict::InvalidNOC;
    if (noc->PublicKey != shared->failSafe->key->Public()) return verdict::InvalidPublicKey;
    if (!isNode(noc->NodeID().value_or(0))) return verdict::InvalidNodeOpID;
    auto made = identityOf(next, cert::Today(shared->clock));
    if (!made) return verdict::InvalidNOC;
    identity = *std::move(made);
    return verdict::OK;
}

Result<dm::Response> operationalCredentials::addNOC(const dm::Ctx& ctx, cluster::Args args) {
    FabricState next;
    next.NOC = args.Octets(0, 0, maxCertificateSize);
    next.ICAC = args.OptOctets(1, 0, maxCertificateSize).value_or(Bytes());
    next.IPK = {.EpochKeys = {args.Octets(2, 16, 16)}, .StartTimes = {0}};
    const auto admin = args.Uint(3);
    next.VendorID = args.Uint<uint16_t>(4);
    TRY(args.Err());

    change edit(*shared, &ctx);
    if (!mayGoOn(ctx)) return im::Status::FailsafeRequired;
    auto& pending = *shared->failSafe;
    if (pending.hasNOC) return im::Status::ConstraintError;
    if (!pending.key || pending.keyIsForUpdate) return nocResponse(verdict::MissingCSR);
    if (pending.root.empty()) return nocResponse(verdict::InvalidNOC);
    if (shared->fabrics.size() >= shared->config.SupportedFabrics) {
        return nocResponse(verdict::TableFull);
    }
    if (!isNode(admin) && !isTag(admin)) return nocResponse(verdict::InvalidAdminSubject);
    next.Index = shared->freeIndex();
    next.Root = pending.root;
    next.Key = Copy(pending.key->Private());
    std::shared_ptr<const sigma::Fabric> identity;
    if (const auto found = check(next, identity); found != verdict::OK) return nocResponse(found);
    const bool known = std::ranges::any_of(shared->fabrics, [&](const fabric& one) {
        return one.identity->Root.PublicKey == identity->Root.PublicKey &&
               one.identity->FabricID == identity->FabricID;
    });
    if (known) return nocResponse(verdict::FabricConflict);

    const uint8_t index = next.Index;
    shared->fabrics.push_back(
        {.kept = std::move(next), .identity = std::move(identity), .joining = true});
    pending = {.fabric = index, .limit = pending.limit, .hasNOC = true};
    if (ctx.Session != nullptr) ctx.Session->BindFabric(index);
    addAdministrator(edit, *shared, ctx.Subject, index, admin);
    edit.tellFabrics();
    return nocResponse(verdict::OK, index);
}

Result<dm::Response> operationalCredentials::updateNOC(const dm::Ctx& ctx, cluster::Args args) {
    const auto noc = args.Octets(0, 0, maxCertificateSize);
    const auto icac = args.OptOctets(1, 0, maxCertificateSize).value_or(Bytes());
    TRY(args.Err());

    change edit(*shared, &ctx);
    if (!mayGoOn(ctx)) return im::Status::FailsafeRequired;
    auto& pending = *shared->failSafe;
    if (pending.hasNOC || !pending.root.empty()) return im::Status::ConstraintError;
    auto* const own = shared->find(ctx.Subject.FabricIndex);
    if (own == nullptr) return nocResponse(verdict::InvalidFabricIndex);
    if (!pending.key) return nocResponse(verdict::MissingCSR);
    if (!pending.keyIsForUpdate) return im::Status::ConstraintError;
    FabricState next = own->kept;
    next.NOC = noc;
    next.ICAC = icac;
    next.Key = Copy(pending.key->Private());
    std::shared_ptr<const sigma::Fabric> identity;
    if (const auto found = check(next, identity); found != verdict::OK) return nocResponse(found);
    if (identity->FabricID != own->identity->FabricID) return nocResponse(verdict::InvalidNOC);

    own->before = std::exchange(own->identity, std::move(identity));
    pending.key.reset();
    pending.hasNOC = true;
    edit.tell(operationalCredentialsID, {attribute::NOCs, attribute::Fabrics});
    return nocResponse(verdict::OK, own->index());
}

Result<dm::Response> operationalCredentials::setLabel(const dm::Ctx& ctx, cluster::Args args) {
    const auto label = args.Str(0, maxLabelSize);
    TRY(args.Err());
    change edit(*shared, &ctx);
    auto* const own = shared->find(ctx.Subject.FabricIndex);
    if (own == nullptr) return im::Status::UnsupportedAccess;
    const bool taken =
        !label.empty() && std::ranges::any_of(shared->fabrics, [&](const fabric& one) {
            return &one != own && one.kept.Label == label;
        });
    if (taken) return nocResponse(verdict::LabelConflict);
    own->kept.Label = label;
    edit.save(*own);
    edit.tell(operationalCredentialsID, {attribute::Fabrics});
    return nocResponse(verdict::OK, own->index());
}

// The fabric is removed and the state saved before the answer leaves. Its sessions close after
// that.
Result<dm::Response> operationalCredentials::removeFabric(const dm::Ctx& ctx, cluster::Args args) {
    const auto index = args.Uint<uint8_t>(0);
    TRY(args.Err());
    change edit(*shared, &ctx);
    if (shared->find(index) == nullptr) return nocResponse(verdict::InvalidFabricIndex);
    shared->removeFabric(edit, index);
    return nocResponse(verdict::OK, index);
}

}  // namespace

std::shared_ptr<dm::Cluster> newOperationalCredentials(std::shared_ptr<core> shared) {
    return std::make_shared<operationalCredentials>(std::move(shared));
}

}  // namespace tarnwel::device
