#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

// A network interface as controllers see it.
struct NetworkInterface {
    std::string Name;
    bool Operational = false;
    Bytes HardwareAddress;
    std::vector<Bytes> IPv4;  // 4 octets each
    std::vector<Bytes> IPv6;  // 16 octets each
    uint8_t Type = 0;         // 2 is Ethernet
};

// The machine's interface of this name, in its current state. Empty when it doesn't exist.
std::vector<NetworkInterface> InterfaceInfo(const std::string& name, uint8_t type);

// The node's health: its network, its restarts and how long it has run.
class GeneralDiagnostics final : public dm::Cluster {
public:
    // `clock` must outlive the cluster; `interfaces` is asked at every read.
    GeneralDiagnostics(Clock& clock, uint16_t rebootCount, uint8_t bootReason,
                       std::function<std::vector<NetworkInterface>()> interfaces);

    const dm::Info& Info() const override;
    Result<dm::Response> Invoke(const dm::Ctx&, uint32_t command, const tlv::Node& fields) override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;
    void Bind(const dm::Notifier& notifier) override;

private:
    Duration upTime() const;

    Clock& clock;
    const uint16_t rebootCount;
    const uint8_t bootReason;
    const std::function<std::vector<NetworkInterface>()> interfaces;

    mutable Mutex mutex;
    std::optional<MonoTime> start GUARDED_BY(mutex);
};

// The wired interface that the node runs on. A controller can switch it off, which only changes
// what is shown.
class Ethernet final : public Reporting {
public:
    explicit Ethernet(std::string interface) : Interface(std::move(interface)) {}

    const std::string Interface;

    const dm::Info& Info() const override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) override;

private:
    bool enabled GUARDED_BY(mutex) = true;
};

}  // namespace tarnwel::cluster
