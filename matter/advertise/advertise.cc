/*
 * Turns a node's settings into the DNS-SD services that announce it, one for a commissioning
 * window and one for a fabric. Both take the port and the session parameters from Node. Optional
 * TXT entries go through add, which drops zero and empty values, while subtypes repeat some values
 * so that a controller can browse for them.
 */
#include "matter/advertise/advertise.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::advertise {

namespace {

constexpr uint32_t maxInterval = 3600000;  // an hour

// Adds "KEY=VALUE" unless the value is 0 or empty.
template <class Value>
void add(std::vector<std::string>& entries, const char* key, const Value& value) {
    if (value != Value()) entries.push_back(Format("{}={}", key, value));
}

}  // namespace

std::string Operational::Instance() const {
    // The width is fixed, so leading zeros stay: 0xAB and 1 give
    // "00000000000000AB-0000000000000001".
    return Format("{:016X}-{:016X}", CompressedFabricID, NodeID);
}

mdns::Name Operational::InstanceName() const {
    return mdns::Service{Instance(), OperationalType}.InstanceName();
}

mdns::Service Node::Service(const Commissioning& window) const {
    mdns::Service service{Instance, {"_matterc", "_udp", "local"}, Port};
    auto& entries = service.TXT;
    entries.push_back(Format("D={}", window.Discriminator));
    // A product counts only beside a vendor: 65521 and 32768 give "VP=65521+32768", vendor 1 alone
    // "VP=1", and a product alone nothing.
    if (VendorID != 0 && ProductID != 0) {
        entries.push_back(Format("VP={}+{}", VendorID, ProductID));
    } else {
        add(entries, "VP", VendorID);
    }
    entries.push_back(Format("CM={}", window.Mode));
    add(entries, "DT", DeviceType);
    add(entries, "DN", DeviceName);
    add(entries, "RI", RotatingID);
    add(entries, "PI", PairingInstruction);
    add(entries, "PH", PairingHint);
    // An interval of 4000000 is announced as 3600000, but Params keeps its value. The threshold
    // below has no such cap.
    add(entries, "SAI", std::min(Params.ActiveInterval, maxInterval));
    add(entries, "SII", std::min(Params.IdleInterval, maxInterval));
    add(entries, "SAT", Params.ActiveThreshold);

    auto& subtypes = service.Subtypes;
    if (VendorID != 0) subtypes.push_back(Format("_V{}", VendorID));
    if (DeviceType != 0) subtypes.push_back(Format("_T{}", DeviceType));
    // The short discriminator is the upper four of twelve bits: 3840 gives 15, and 255 gives 0.
    subtypes.push_back(Format("_S{}", window.Discriminator >> 8));
    subtypes.push_back(Format("_L{}", window.Discriminator));
    subtypes.emplace_back("_CM");
    return service;
}

// In this text the idle interval comes first.
mdns::Service Node::Service(const Operational& fabric) const {
    mdns::Service service{fabric.Instance(), OperationalType, Port};
    add(service.TXT, "SII", std::min(Params.IdleInterval, maxInterval));
    add(service.TXT, "SAI", std::min(Params.ActiveInterval, maxInterval));
    add(service.TXT, "SAT", Params.ActiveThreshold);
    service.Subtypes = {Format("_I{:016X}", fabric.CompressedFabricID)};
    return service;
}

}  // namespace tarnwel::advertise
