#include "platform/mdns/service.h"

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace tarnwel::mdns {

namespace {

constexpr uint32_t maxInterval = 3600000;  // an hour
constexpr size_t maxLabelSize = 63;
constexpr size_t maxNameSize = 255;
constexpr size_t maxEntrySize = 255;

Name below(std::string label, const Name& type) {
    Name name{std::move(label)};
    name.Labels.insert(name.Labels.end(), type.Labels.begin(), type.Labels.end());
    return name;
}

Name subtype(std::string label, const Name& type) {
    return below(std::move(label), below("_sub", type));
}

// Adds "KEY=VALUE" unless the value is 0.
void addNumber(std::vector<std::string>& entries, const char* key, uint32_t value) {
    if (value != 0) entries.push_back(Format("{}={}", key, value));
}

void addText(std::vector<std::string>& entries, const char* key, const std::string& value) {
    if (!value.empty()) entries.push_back(Format("{}={}", key, value));
}

bool fits(const Name& name) {
    return name.Size() <= maxNameSize && std::ranges::all_of(name.Labels, [](const auto& label) {
               return !label.empty() && label.size() <= maxLabelSize;
           });
}

Result<void> checkEntries(const std::vector<std::string>& entries) {
    for (const auto& entry : entries) {
        if (entry.size() > maxEntrySize) {
            return Errorf("mdns: TXT entry {}... over 255 bytes", QuoteStart(entry, 8));
        }
    }
    return {};
}

}  // namespace

Name Node::InstanceName() const { return below(Instance, CommissionableType); }

Name Node::HostName() const { return {Host, "local"}; }

std::vector<std::string> Node::TXT() const {
    std::vector<std::string> entries{Format("D={}", Discriminator)};
    if (VendorID != 0 && ProductID != 0) {
        entries.push_back(Format("VP={}+{}", VendorID, ProductID));
    } else {
        addNumber(entries, "VP", VendorID);
    }
    entries.push_back(Format("CM={}", CommissioningMode));
    addNumber(entries, "DT", DeviceType);
    addText(entries, "DN", DeviceName);
    addText(entries, "RI", RotatingID);
    addText(entries, "PI", PairingInstruction);
    addNumber(entries, "PH", PairingHint);
    addNumber(entries, "SAI", std::min(ActiveInterval, maxInterval));
    addNumber(entries, "SII", std::min(IdleInterval, maxInterval));
    addNumber(entries, "SAT", ActiveThreshold);
    return entries;
}

// In this text the idle interval comes first.
std::vector<std::string> Node::mrpTXT() const {
    std::vector<std::string> entries;
    addNumber(entries, "SII", std::min(IdleInterval, maxInterval));
    addNumber(entries, "SAI", std::min(ActiveInterval, maxInterval));
    addNumber(entries, "SAT", ActiveThreshold);
    return entries;
}

std::vector<Name> Node::Subtypes() const {
    std::vector<Name> subtypes;
    const auto add = [&](std::string label) {
        subtypes.push_back(subtype(std::move(label), CommissionableType));
    };
    if (VendorID != 0) add(Format("_V{}", VendorID));
    if (DeviceType != 0) add(Format("_T{}", DeviceType));
    add(Format("_S{}", ShortDiscriminator ? *ShortDiscriminator : Discriminator >> 8));
    add(Format("_L{}", Discriminator));
    if (CommissioningMode != 0) add("_CM");
    return subtypes;
}

Result<void> Node::validate() const {
    if (Instance.empty() || Host.empty()) {
        return Error("mdns: instance and host names are required");
    }
    if (Discriminator > 4095) return Error("mdns: discriminator is 12 bits");
    if (ShortDiscriminator.value_or(0) > 15) return Error("mdns: short discriminator is 4 bits");
    if (CommissioningMode < 0 || CommissioningMode > 2) {
        return Error("mdns: commissioning mode is 0, 1 or 2");
    }
    if (!fits(InstanceName()) || !fits(HostName())) {
        return Error("mdns: instance or host name too long");
    }
    return checkEntries(TXT());
}

Name Operational::InstanceName() const {
    return below(Format("{:016X}-{:016X}", CompressedFabricID, NodeID), OperationalType);
}

Name Operational::Subtype() const {
    return subtype(Format("_I{:016X}", CompressedFabricID), OperationalType);
}

Name Service::InstanceName() const { return below(Instance, Type); }

Result<void> Service::validate() const {
    if (Instance.empty() || Type.Labels.size() < 3 || Port == 0) {
        return Error("mdns: a service needs an instance, a type and a port");
    }
    if (!fits(InstanceName())) return Error("mdns: service instance name too long");
    return checkEntries(TXT);
}

}  // namespace tarnwel::mdns
