/*
 * Serves two clusters of a device: general diagnostics, with its network interfaces, up time and
 * boot data, and the network settings of a wired connection. GeneralDiagnostics counts its up time
 * from Bind(), so Bind() has to come before the time means anything. The interface list is fetched
 * anew from a callback at each read, and InterfaceInfo() can supply one entry for it. In both
 * classes a mutex guards the state that changes, and events and change reports go out after its
 * release.
 */
#include "matter/cluster/diagnostics.h"

#include <utility>

#include "matter/cluster/toolkit.h"
#include "platform/net/interfaces.h"

namespace tarnwel::cluster {

namespace {

using std::chrono::duration_cast;
using std::chrono::milliseconds;
using std::chrono::seconds;

enum Attribute : uint32_t {
    NetworkInterfaces = 0x0000,
    RebootCount = 0x0001,
    UpTime = 0x0002,
    BootReason = 0x0004,
    TestEventTriggersEnabled = 0x0008,
};
enum Command : uint32_t {
    TestEventTrigger = 0x00,
    TimeSnapshot = 0x01,
    TimeSnapshotResponse = 0x02
};
constexpr uint32_t bootReasonEvent = 0x03;

void writeList(tlv::Writer& to, tlv::Tag tag, const std::vector<Bytes>& addresses) {
    to.StartArray(tag);
    for (const auto& address : addresses) to.OctetString(tlv::Anonymous, address);
    to.End();
}

void write(tlv::Writer& to, const NetworkInterface& interface) {
    const size_t length = interface.HardwareAddress.size();
    to.StartStruct();
    to.String(0, interface.Name);
    to.Bool(1, interface.Operational);
    to.Null(2);  // whether the internet is reachable, over IPv4 and IPv6
    to.Null(3);
    // Only lengths of 6 and 8 octets are passed on. An interface without such an address, a tunnel
    // for instance, is given six octets instead of an empty string.
    to.OctetString(4, length == 6 || length == 8 ? interface.HardwareAddress : Bytes(6));
    writeList(to, 5, interface.IPv4);
    writeList(to, 6, interface.IPv6);
    to.Uint(7, interface.Type);
    to.End();
}

}  // namespace

// Gives one entry at most. A name that isn't found and a failure to list the interfaces both end
// in an empty list, so the caller can't tell them apart. The type comes from the caller and isn't
// checked against the interface.
std::vector<NetworkInterface> InterfaceInfo(const std::string& name, uint8_t type) {
    const auto all = net::Interfaces();
    if (!all) return {};
    for (const auto& one : *all) {
        if (one.Name != name) continue;
        NetworkInterface found{one.Name, one.Up, one.HardwareAddress, {}, {}, type};
        for (const auto& address : one.Addresses) {
            (address.Base.Is4() ? found.IPv4 : found.IPv6).push_back(Copy(address.Base.Octets()));
        }
        return {found};
    }
    return {};
}

GeneralDiagnostics::GeneralDiagnostics(Clock& clock, uint16_t rebootCount, uint8_t bootReason,
                                       std::function<std::vector<NetworkInterface>()> interfaces)
    : clock(clock),
      rebootCount(rebootCount),
      bootReason(bootReason),
      interfaces(std::move(interfaces)) {}

const dm::Info& GeneralDiagnostics::Info() const {
    using dm::Privilege;
    // Built on the first call and shared by all instances, so nothing that differs between devices
    // may go in here.
    static const dm::Info info{
        .ID = 0x0033,
        .Revision = 2,
        .Attributes = {{.ID = NetworkInterfaces, .List = true},
                       {RebootCount},
                       {UpTime},
                       {BootReason},
                       {TestEventTriggersEnabled}},
        .Commands = {{TestEventTrigger, Privilege::Manage}, {TimeSnapshot}},
        .Generated = {TimeSnapshotResponse},
        .Events = {{bootReasonEvent}},
    };
    return info;
}

// Starts the up time and announces the boot. The start is stored first, so a reader that reacts to
// the event finds a running time, and the lock is released before Emit() because upTime() takes
// the same mutex. A second call would start the count again.
void GeneralDiagnostics::Bind(const dm::Notifier& notifier) {
    {
        const MutexLock lock(mutex);
        start = clock.Now().Mono;
    }
    notifier.Emit(bootReasonEvent, dm::Priority::Critical, StructOf(bootReason));
}

// Zero before Bind(). The monotonic clock keeps the result right when the wall clock is set.
Duration GeneralDiagnostics::upTime() const {
    const MutexLock lock(mutex);
    return start ? clock.Now().Mono - *start : Duration();
}

Result<void> GeneralDiagnostics::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to,
                                      tlv::Tag tag) {
    switch (attribute) {
        case NetworkInterfaces:
            to.StartArray(tag);
            if (interfaces) {
                // Runs the callback without holding the mutex, so it may be slow or ask this
                // cluster for its up time. With no callback the list is empty, not an error.
                for (const auto& one : interfaces()) write(to, one);
            }
            to.End();
            return {};
        case RebootCount: to.Uint(tag, rebootCount); return {};
        case UpTime:
            // Cuts off the fraction: 1999 ms are still 1 second.
            to.Uint(tag, static_cast<uint64_t>(duration_cast<seconds>(upTime()).count()));
            return {};
        case BootReason: to.Uint(tag, bootReason); return {};
        case TestEventTriggersEnabled: to.Bool(tag, false); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

Result<dm::Response> GeneralDiagnostics::Invoke(const dm::Ctx&, uint32_t command,
                                                const tlv::Node& fields) {
    if (command == TestEventTrigger) {
        // The fields are checked first, so a malformed command gets its own error. A well-formed
        // one is refused because no trigger exists, which agrees with the attribute that reads
        // false.
        Args args(fields);
        args.Octets(0, 0, 65535);
        args.Uint(1);
        TRY(args.Err());
        return im::Status::ConstraintError;  // there are none
    }
    if (command != TimeSnapshot) return im::Status::UnsupportedCommand;
    // Both times are in milliseconds and taken before the answer is written: the time since Bind()
    // and the wall time since 1970. At 1.5 seconds this gives 1500 where the up time attribute
    // gives 1.
    const auto running = duration_cast<milliseconds>(upTime()).count();
    const auto posix = duration_cast<milliseconds>(clock.Now().Wall.time_since_epoch()).count();
    return dm::Response{TimeSnapshotResponse, Struct([running, posix](tlv::Writer& to) {
                            to.Uint(0, static_cast<uint64_t>(running));
                            to.Uint(1, static_cast<uint64_t>(posix));
                        })};
}

namespace {

enum NetworkAttribute : uint32_t {
    MaxNetworks = 0x0000,
    Networks = 0x0001,
    InterfaceEnabled = 0x0004,
    LastNetworkingStatus = 0x0005,
    LastNetworkID = 0x0006,
    LastConnectErrorValue = 0x0007,
};

}  // namespace

const dm::Info& Ethernet::Info() const {
    using dm::Privilege;
    constexpr auto administer = Privilege::Administer;
    // Anyone who may view the device can read whether the interface is enabled. Writing that, and
    // reading the rest, takes an administrator.
    static const dm::Info info{
        .ID = 0x0031,
        .Revision = 2,
        .FeatureMap = 0x4,
        .Attributes = {{MaxNetworks, administer},
                       {.ID = Networks, .Read = administer, .List = true},
                       {InterfaceEnabled, Privilege::View, administer},
                       {LastNetworkingStatus, administer},
                       {LastNetworkID, administer},
                       {LastConnectErrorValue, administer}},
    };
    return info;
}

// A wired device has exactly one network, named after its interface, and it counts as connected
// while the interface is enabled. The last status, network and error are null, as no attempts to
// connect are recorded.
Result<void> Ethernet::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    const MutexLock lock(mutex);
    switch (attribute) {
        case MaxNetworks: to.Uint(tag, 1); return {};
        case InterfaceEnabled: to.Bool(tag, enabled); return {};
        case LastNetworkingStatus:
        case LastNetworkID:
        case LastConnectErrorValue: to.Null(tag); return {};
        case Networks:
            to.StartArray(tag);
            to.StartStruct();
            to.OctetString(0, AsBytes(Interface));
            to.Bool(1, enabled);
            to.End();
            to.End();
            return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

// The value is converted before the lock is taken, so one of the wrong type leaves the flag as it
// was.
Result<void> Ethernet::Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) {
    if (attribute != InterfaceEnabled) return im::Status::UnsupportedWrite;
    TRY(const bool wanted, WrittenBool(value));
    {
        const MutexLock lock(mutex);
        enabled = wanted;
    }
    // The flag is also part of the network's entry, so both attributes are reported, even if the
    // value is the same as before.
    Subscribers().Changed({InterfaceEnabled, Networks});
    return {};
}

}  // namespace tarnwel::cluster
