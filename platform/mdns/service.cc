/*
 * Builds the DNS-SD names of a service, checks that it can be advertised, and derives a host label
 * and reachable addresses from an interface. The names come from putting labels in front of a
 * type, and validate() measures the very instance name that InstanceName() gives to callers.
 */
#include "platform/mdns/service.h"

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace tarnwel::mdns {

namespace {

constexpr size_t maxLabelSize = 63;
constexpr size_t maxNameSize = 255;
constexpr size_t maxEntrySize = 255;

Name below(std::string label, const Name& type) {
    Name name{std::move(label)};
    name.Labels.insert(name.Labels.end(), type.Labels.begin(), type.Labels.end());
    return name;
}

}  // namespace

bool fits(const Name& name) {
    return name.Size() <= maxNameSize && std::ranges::all_of(name.Labels, [](const auto& label) {
               return !label.empty() && label.size() <= maxLabelSize;
           });
}

Name Service::InstanceName() const { return below(Instance, Type); }

std::vector<Name> Service::SubtypeNames() const {
    std::vector<Name> names;
    // For "_L1" and _hap._tcp.local the inner call gives _sub._hap._tcp.local and the outer one
    // _L1._sub._hap._tcp.local.
    for (const auto& label : Subtypes) names.push_back(below(label, below("_sub", Type)));
    return names;
}

Result<void> Service::validate() const {
    if (Instance.empty() || Type.Labels.size() < 3 || Port == 0) {
        return Error("mdns: a service needs an instance, a type and a port");
    }
    if (!fits(InstanceName())) return Error("mdns: service instance name too long");
    for (const auto& entry : TXT) {
        // An entry is sent behind a single length octet, which can't count beyond 255.
        if (entry.size() > maxEntrySize) {
            return Errorf("mdns: TXT entry {}... over 255 bytes", QuoteStart(entry, 8));
        }
    }
    return {};
}

std::string HostFromMAC(ByteView hardwareAddress) { return HexUpper(hardwareAddress); }

std::vector<net::Address> InterfaceAddrs(const net::Interface& interface) {
    std::vector<net::Address> addresses;
    for (const auto& prefix : interface.Addresses) {
        const auto& address = prefix.Base;
        if (address.IsLoopback() || address.IsMulticast() || address.IsUnspecified()) continue;
        // A zone is an interface index of this host and means nothing to others.
        addresses.push_back(address.WithZone(0));
    }
    return addresses;
}

}  // namespace tarnwel::mdns
