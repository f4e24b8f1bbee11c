/*
 * Turns named parts of a device into an accessory whose services have stable ids. Adding a part
 * fetches its block from the id source at once, while the ids are written into the services at
 * build time, so callers can still change a returned service until then. The information service
 * is numbered apart, from 1, and comes first.
 */
#include "homekit/hap/builder.h"

#include <limits>
#include <utility>

#include "base/text.h"

namespace tarnwel::hap {

namespace {

constexpr uint64_t idsInBlock = 16;
// The largest block whose last id still fits: (2^60 - 1) * 16 + 15 is 2^64 - 1.
constexpr uint64_t maxBlock = std::numeric_limits<uint64_t>::max() / idsInBlock;
constexpr uint64_t minBridgedAID = 2;  // 1 is the bridge itself

void numberFrom(uint64_t iid, Service& service) {
    service.IID = iid;
    for (const auto& characteristic : service.Chars) characteristic->IID = ++iid;
}

}  // namespace

Builder::Builder(IDSource& ids, std::string device, const Info& info)
    : ids(ids), device(std::move(device)), information(NewInfo(info)) {}

ServicePtr Builder::Add(const std::string& part, TypeCode type,
                        std::vector<CharacteristicPtr> characteristics) {
    return Add(part, NewService(type, std::move(characteristics)));
}

ServicePtr Builder::AddPrimary(const std::string& part, TypeCode type,
                               std::vector<CharacteristicPtr> characteristics) {
    auto added = Add(part, type, std::move(characteristics));
    added->Primary = true;
    return added;
}

ServicePtr Builder::Add(const std::string& part, ServicePtr service) {
    parts.push_back({service, ids.Block(device, part)});
    return service;
}

void Builder::Reserve(const std::string& part) { ids.Block(device, part); }

Result<AccessoryPtr> Builder::Build() {
    auto accessory = std::make_shared<Accessory>();
    accessory->AID = ids.AID(device);
    if (accessory->AID < minBridgedAID) {
        return Errorf("bridge: bad accessory ID {}", accessory->AID);
    }
    TRY(accessory->Services, BuildServices());
    return accessory;
}

Result<std::vector<ServicePtr>> Builder::BuildServices() {
    // Block 1 begins at 16, so the ids below it are free for the information service.
    numberFrom(1, *information);
    std::vector<ServicePtr> services = {information};
    for (const auto& part : parts) {
        TRY(NumberService(*part.service, part.block));
        services.push_back(part.service);
    }
    return services;
}

Result<void> NumberService(Service& service, uint64_t block) {
    // The block is checked before it is multiplied, so the product can't wrap around. A failure
    // leaves the service's ids as they were.
    if (block < 1 || block > maxBlock || service.Chars.size() >= idsInBlock) {
        return Error("bridge: bad block or too many characteristics");
    }
    numberFrom(block * idsInBlock, service);
    return {};
}

}  // namespace tarnwel::hap
