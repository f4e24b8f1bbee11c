/*
 * Implements the cluster through which a home controller learns what the helper offers and asks it
 * for changes. Reads build the manifest afresh from the configuration and the list of kinds, one
 * JSON text per entry. Writes carry a pairing code or a request for more accessories; both are
 * checked here and then passed to callbacks in the configuration. Without its callback, such a
 * write is refused as unsupported.
 */
#include "internal/helper/bridge.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "matter/cluster/toolkit.h"

namespace tarnwel::helper {

namespace {

enum Attribute : uint32_t {
    ProtocolVersion = 0x0010,
    ManifestEntries = 0x0011,
    PairCode = 0x0012,
    GrowRequest = 0x0024,
};

constexpr dm::DeviceType aggregator{0x000E, 2};
constexpr int maxGrown = 16;  // accessories that one request may add

struct growRequest {
    std::string Kind;
    int64_t Count = 0;
};
void Describe(json::Fields& fields, growRequest& request) {
    fields("kind", request.Kind);
    fields("count", request.Count);
}

// Each entry has to fit into one message.
Where trimmed(Where where) {
    constexpr size_t maxHost = 63;
    constexpr size_t maxAddresses = 4;
    constexpr size_t maxAddress = 45;
    if (where.Host.size() > maxHost) where.Host.resize(maxHost);
    // Drops unusable addresses before the count is limited, so that they don't take the place of
    // good ones: "", a, a text of 46 bytes, b, c, d, e becomes a, b, c, d.
    std::erase_if(where.Addresses, [](const std::string& address) {
        return address.empty() || address.size() > maxAddress;
    });
    if (where.Addresses.size() > maxAddresses) where.Addresses.resize(maxAddresses);
    // Must precede the check of the certificate, which is dropped when there is no usable port. A
    // port of 70000 therefore removes both.
    if (where.WebPort < 0 || where.WebPort > 0xFFFF) where.WebPort = 0;
    // Accepts 64 hex digits in lower case; upper case doesn't count.
    const bool isFingerprint =
        where.WebCert.size() == 64 &&
        where.WebCert.find_first_not_of("0123456789abcdef") == std::string::npos;
    if (where.WebPort == 0 || !isFingerprint) where.WebCert.clear();
    return where;
}

}  // namespace

// The endpoint receives a share in the cluster's ownership, which is why this is static and takes
// the pointer.
Result<void> bridge::Add(const AddEndpoint& add, std::shared_ptr<bridge> own) {
    return add({.ID = bridgeEndpoint, .DeviceTypes = {aggregator}, .Clusters = {std::move(own)}});
}

const dm::Info& bridge::Info() const {
    using dm::Privilege;
    // The two request attributes need the Operate privilege for writing, while View is enough for
    // reading them.
    static const dm::Info info{
        .ID = settingsCluster,
        .Attributes = {{ProtocolVersion},
                       {.ID = ManifestEntries, .List = true},
                       {PairCode, Privilege::View, Privilege::Operate},
                       {GrowRequest, Privilege::View, Privilege::Operate}},
    };
    return info;
}

Result<void> bridge::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    switch (attribute) {
        case ProtocolVersion: to.Uint(tag, ManifestBridge().Protocol); return {};
        case ManifestEntries:
            to.StartArray(tag);
            // The entries of a TLV array carry no tags of their own.
            for (const auto& entry : Manifest()) to.String(tlv::Anonymous, entry);
            to.End();
            return {};
        case PairCode:
        // These attributes exist to be written. Reading gives an empty text, so a pairing code
        // can't be read back by another controller.
        case GrowRequest: to.String(tag, ""); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

Result<void> bridge::Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) {
    switch (attribute) {
        case PairCode: return takePairCode(value);
        case GrowRequest: return takeGrowRequest(value);
        default: return im::Status::UnsupportedWrite;
    }
}

// The bridge's own entry comes first and the kinds follow in the order of `kinds`; the tests rely
// on these positions.
std::vector<std::string> bridge::Manifest() const {
    std::vector<std::string> entries = {json::Encode(describe())};
    for (const kind* each : kinds) entries.push_back(json::Encode(each->Manifest()));
    return entries;
}

ManifestBridge bridge::describe() const {
    const Config& config = shared.config;
    // Asks for the address on each call, so a change of network shows in the next read.
    auto where = config.Where ? trimmed(config.Where()) : Where();
    ManifestBridge entry{.Version = config.Version,
                         .Notify = {"home"},
                         .TimeZone = config.Location.Name(),
                         .Page = config.Page,
                         .Host = std::move(where.Host),
                         .Addresses = std::move(where.Addresses),
                         .WebPort = where.WebPort,
                         .Grow = config.OnGrow ? maxGrown : 0,
                         .WebCert = std::move(where.WebCert)};
    if (config.Notify) entry.Notify.emplace_back("ntfy");
    return entry;
}

Result<void> bridge::takePairCode(const dm::WriteValue& value) const {
    constexpr size_t minCode = 16;
    constexpr size_t maxCode = 64;
    if (!shared.config.OnPairCode) return im::Status::UnsupportedWrite;
    TRY(const auto code, cluster::WrittenString(value, maxCode));
    // WrittenString has already enforced the type and the upper limit, so 16 to 64 bytes remain.
    if (code.size() < minCode) return im::Status::ConstraintError;
    shared.config.OnPairCode(code);
    shared.Log("a home controller wrote a pairing code for the Home tab");
    return {};
}

Result<void> bridge::takeGrowRequest(const dm::WriteValue& value) const {
    constexpr size_t maxRequest = 64;
    if (!shared.config.OnGrow) return im::Status::UnsupportedWrite;
    TRY(const auto text, cluster::WrittenString(value, maxRequest));
    const auto request = json::Decode<growRequest>(text, json::Strict);
    // A negative count has to be refused here, because grow would take it for a number already
    // reached and report success.
    if (!request || request->Count < 0) return im::Status::ConstraintError;
    const auto grown = grow(request->Kind, request->Count);
    if (grown) return {};
    // These two errors mean that the request itself can't be met. Others, such as a full disk, are
    // logged and reported as a failure.
    if (Is(grown.error(), ErrCantGrow) || Is(grown.error(), ErrCountGiven)) {
        return im::Status::ConstraintError;
    }
    shared.Log(Format("growing {}: {}", request->Kind, grown.error()));
    return im::Status::Failure;
}

// `count` is the wanted total, not the number to add. Nothing is added here: OnGrow gets the new
// total, and the accessories come with the restart.
Result<void> bridge::grow(const std::string& name, int64_t count) const {
    for (const kind* each : kinds) {
        const auto entry = each->Manifest();
        if (entry.Kind != name) continue;
        if (count > entry.Max) return ErrCantGrow;
        // Makes a repeated request harmless: once the total is reached it succeeds without another
        // restart.
        if (count <= entry.Count) return {};
        // With 3 timers, a total of 19 is accepted and 20 is refused, as it would add 17. The
        // count is at most `entry.Max` by now.
        if (count - entry.Count > maxGrown) return ErrCantGrow;
        // Strips the dash, so "-timers" becomes "timers". If OnGrow fails, its error is returned
        // and no restart is announced in the log.
        TRY(shared.config.OnGrow(entry.Flag.substr(1), static_cast<int>(count)));
        shared.Log(Format("a home controller asked for {} {} (now {}); restarting to add them",
                          count, LowerCase(entry.Label), entry.Count));
        return {};
    }
    return ErrCantGrow;
}

}  // namespace tarnwel::helper
