/*
 * Gives each device key a lasting Matter endpoint number and a unique ID, and keeps the numbers in
 * a JSON file. `load` reads them and the constructor moves the next number past all those on
 * record. `assign` then changes only `now`, and nothing reaches the disk until `save`. `stored`
 * keeps what was loaded, for `isNew` and `save` to compare with. Retired numbers stay on record so
 * that they aren't given out again.
 */
#include "internal/matterbridge/endpoints.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "platform/crypto/hash.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::matterbridge {
namespace {

constexpr std::string_view numbersFile = "matter-ids.json";
constexpr uint16_t minEndpoint = 1000;
constexpr uint16_t noEndpoint = 0xFFFF;  // the wildcard in Matter
constexpr size_t uniqueIDOctets = 16;

// The ranges of the helper's comparisons and made-up sensors.
constexpr struct {
    uint32_t first;
    uint32_t last;
} helperEndpoints[] = {{1001, 1049}, {1102, 1199}};

// The first valid number for a mirrored device, starting at `wanted`.
uint16_t nextEndpoint(uint32_t wanted) {
    // One pass is enough as long as the ranges ascend, since leaving one can only lead into a
    // later one. 1001 becomes 1050, and 1102 becomes 1200.
    for (const auto& range : helperEndpoints) {
        if (wanted >= range.first && wanted <= range.last) wanted = range.last + 1;
    }
    // A number past the end becomes `noEndpoint`, which `assign` takes as used up. `minEndpoint`
    // must lie outside the ranges, as it isn't checked again here.
    return static_cast<uint16_t>(std::clamp<uint32_t>(wanted, minEndpoint, noEndpoint));
}

// It changes with the number, so that controllers see a new device.
std::string uniqueID(const std::string& key, uint16_t endpoint, bool retired) {
    // A device that never lost a number is identified by its key alone. After a retirement the new
    // number is mixed in, as in "key@1050".
    const auto sum = crypto::Sha256(AsBytes(retired ? Format("{}@{}", key, endpoint) : key));
    return Hex(ByteView(sum).first(uniqueIDOctets));
}

}  // namespace

void Describe(json::Fields& fields, endpointNumbers::record& ids) {
    fields("next", ids.next);
    fields("endpoints", ids.endpoints);
    fields("types", ids.types, json::OmitEmpty);
    fields("retired", ids.retired, json::OmitEmpty);
}

Result<endpointNumbers> endpointNumbers::load(const std::string& folder) {
    std::string path = files::Join(folder, numbersFile);
    record stored{.next = minEndpoint};
    const auto text = files::Read(path);
    if (text) {
        const auto read = jsonfile::DecodeInto(AsText(*text), stored);
        // A damaged file is an error, not a fresh start, which would hand out numbers already in
        // use.
        if (!read) return Wrap(numbersFile, read.error());
    } else if (!Is(text.error(), system::ErrNotFound)) {
        return text.error();
    }
    return endpointNumbers(std::move(path), stored);
}

endpointNumbers::endpointNumbers(std::string path, const record& stored)
    : path(std::move(path)), stored(stored), now(stored) {
    // Start above every number in the file, even if "next" is lower.
    uint32_t next = now.next;
    // Added in 32 bits, so that 65535 gives 65536, which is then clamped, instead of wrapping to
    // 0.
    const auto pass = [&](uint16_t endpoint) { next = std::max<uint32_t>(next, endpoint + 1U); };
    for (const auto& [key, endpoint] : now.endpoints) pass(endpoint);
    for (const auto& [key, endpoints] : now.retired) std::ranges::for_each(endpoints, pass);
    now.next = nextEndpoint(next);
}

Result<endpointNumbers::identity> endpointNumbers::assign(const std::string& key,
                                                          uint32_t deviceType, const Logf& logf) {
    // This must come first: it removes an unfit number, and the code below then gives the key a
    // new one.
    retireIfUnfit(key, deviceType, logf);
    if (!now.endpoints.contains(key)) {
        if (now.next == noEndpoint) return Errorf("{}: no endpoint numbers left", numbersFile);
        now.endpoints[key] = now.next;
        // The first device gets 1000 and the second 1050, because 1001 to 1049 are skipped.
        now.next = nextEndpoint(now.next + 1U);
    }
    // Also fills in the type for a number stored without one, so that a later change is noticed.
    now.types[key] = deviceType;
    const uint16_t endpoint = now.endpoints[key];
    const auto retired = now.retired.find(key);
    const bool hasRetired = retired != now.retired.end() && !retired->second.empty();
    return identity{endpoint, uniqueID(key, endpoint, hasRetired)};
}

void endpointNumbers::retireIfUnfit(const std::string& key, uint32_t deviceType, const Logf& logf) {
    const auto known = now.endpoints.find(key);
    if (known == now.endpoints.end()) return;
    const uint16_t endpoint = known->second;
    const auto was = now.types.find(key);
    // `nextEndpoint` moves a number only if it is in a helper range or too low. The first test
    // excludes the low ones, which are kept.
    if (endpoint >= minEndpoint && nextEndpoint(endpoint) != endpoint) {
        logf("matter: {} overlaps a helper endpoint: endpoint {} retired", key, endpoint);
    } else if (was != now.types.end() && was->second != deviceType) {
        logf("matter: {} is now device type {:#06x}, was {:#06x}: endpoint {} retired", key,
             deviceType, was->second, endpoint);
    } else {
        return;
    }
    // Recorded for the constructor, which counts retired numbers, and for the unique ID.
    now.retired[key].push_back(endpoint);
    now.endpoints.erase(known);
}

// Call it after `assign` has succeeded for the key, because `at` throws for a key without a
// number. A replaced number counts as new, and saving doesn't change the answer.
bool endpointNumbers::isNew(const std::string& key) const {
    const auto before = stored.endpoints.find(key);
    return before == stored.endpoints.end() || before->second != now.endpoints.at(key);
}

Result<void> endpointNumbers::save() const {
    if (now == stored) return {};
    return jsonfile::Save(path, now);
}

}  // namespace tarnwel::matterbridge
