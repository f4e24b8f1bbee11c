/*
 * Serves the identity of the node and of each bridged device as attributes, and takes the few that
 * can be written. Reads copy from fixed product data and from members guarded by the mutex. A
 * change is stored under that mutex, which is released before subscribers and the callbacks hear
 * of it, so they can read the cluster again. In BasicInformation a second mutex keeps its
 * callbacks in the order of the changes. The restoring and setting of labels from inside the
 * program reports to subscribers without calling back.
 */
#include "matter/cluster/basic_information.h"

#include <algorithm>
#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

// Both clusters share these numbers. BridgedDeviceBasicInformation has members called VendorName,
// ProductName and UniqueID, which hide the enumerators, so its methods write cluster:: before
// them.
enum Attribute : uint32_t {
    DataModelRevision = 0x0000,
    VendorName = 0x0001,
    VendorID = 0x0002,
    ProductName = 0x0003,
    ProductID = 0x0004,
    NodeLabel = 0x0005,
    Location = 0x0006,
    HardwareVersion = 0x0007,
    HardwareVersionString = 0x0008,
    SoftwareVersion = 0x0009,
    SoftwareVersionString = 0x000A,
    SerialNumber = 0x000F,
    Reachable = 0x0011,
    UniqueID = 0x0012,
    CapabilityMinima = 0x0013,
    SpecificationVersion = 0x0015,
    MaxPathsPerInvoke = 0x0016,
};

constexpr uint32_t startUpEvent = 0x00;
constexpr uint32_t reachableChangedEvent = 0x03;
constexpr size_t maxLabelSize = 32;  // octets

dm::Info nodeInfo(bool withSerialNumber) {
    using dm::Privilege;
    dm::Info info{
        .ID = 0x0028,
        .Revision = 4,
        .Attributes = {{DataModelRevision},
                       {VendorName},
                       {VendorID},
                       {ProductName},
                       {ProductID},
                       {NodeLabel, Privilege::View, Privilege::Manage},
                       {Location, Privilege::View, Privilege::Administer},
                       {HardwareVersion},
                       {HardwareVersionString},
                       {SoftwareVersion},
                       {SoftwareVersionString},
                       {SerialNumber},
                       {UniqueID},
                       {CapabilityMinima},
                       {SpecificationVersion},
                       {MaxPathsPerInvoke}},
        .Events = {{startUpEvent}},
    };
    // The list has to agree with Read, which refuses the serial number when the product has none.
    if (!withSerialNumber) {
        std::erase_if(info.Attributes, [](const dm::Attr& one) { return one.ID == SerialNumber; });
    }
    return info;
}

}  // namespace

const dm::Info& BasicInformation::Info() const {
    // The two lists are built once, at the first call, and shared by all instances, so the
    // reference that is returned stays valid. The product is const, so an instance never switches
    // from one list to the other.
    static const dm::Info whole = nodeInfo(true);
    static const dm::Info withoutSerialNumber = nodeInfo(false);
    return product.SerialNumber.empty() ? withoutSerialNumber : whole;
}

void BasicInformation::Bind(const dm::Notifier& to) {
    // The base class is bound first, so the cluster can already report when the event goes out.
    // The event goes out at each Bind and carries the software version as its data.
    Reporting::Bind(to);
    to.Emit(startUpEvent, dm::Priority::Critical, StructOf(product.SoftwareVersion));
}

Result<void> BasicInformation::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to,
                                    tlv::Tag tag) {
    const MutexLock lock(mutex);
    switch (attribute) {
        case DataModelRevision: to.Uint(tag, 18); return {};
        case VendorName: to.String(tag, product.VendorName); return {};
        case VendorID: to.Uint(tag, product.VendorID); return {};
        case ProductName: to.String(tag, product.ProductName); return {};
        case ProductID: to.Uint(tag, product.ProductID); return {};
        case NodeLabel: to.String(tag, nodeLabel); return {};
        // An empty location is only read as XX. It stays empty in the member, and OnChange is
        // given the empty string.
        case Location: to.String(tag, location.empty() ? "XX" : location); return {};
        case HardwareVersion: to.Uint(tag, product.HardwareVersion); return {};
        case HardwareVersionString: to.String(tag, product.HardwareVersionString); return {};
        case SoftwareVersion: to.Uint(tag, product.SoftwareVersion); return {};
        case SoftwareVersionString: to.String(tag, product.SoftwareVersionString); return {};
        case UniqueID: to.String(tag, product.UniqueID); return {};
        case SpecificationVersion: to.Uint(tag, 0x01040000); return {};
        case MaxPathsPerInvoke: to.Uint(tag, 1); return {};
        case CapabilityMinima:
            to.StartStruct(tag);
            to.Uint(0, 3);  // CASE sessions of a fabric
            to.Uint(1, 3);  // subscriptions of a fabric
            to.End();
            return {};
        case SerialNumber:
            // This matches Info, which doesn't list the attribute in that case.
            if (product.SerialNumber.empty()) return im::Status::UnsupportedAttribute;
            to.String(tag, product.SerialNumber);
            return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

Result<void> BasicInformation::Write(const dm::Ctx& ctx, uint32_t attribute,
                                     const dm::WriteValue& value) {
    if (attribute != NodeLabel && attribute != Location) return im::Status::UnsupportedWrite;
    TRY(auto text, WrittenString(value, attribute == NodeLabel ? maxLabelSize : 2));
    // The limit above only stops longer texts; an empty text or a single letter is refused here,
    // so a controller can't clear the country.
    if (attribute == Location && text.size() != 2) return im::Status::ConstraintError;
    write(attribute, std::move(text));
    // By now OnChange has returned, as write calls it before it returns itself.
    ctx.AnswerWhenSaved();
    return {};
}

// The length is not checked on this way in, so the caller must pass a country that Write would
// accept.
void BasicInformation::SetLocation(std::string country) { write(Location, std::move(country)); }

void BasicInformation::write(uint32_t attribute, std::string text) {
    // `writing` is held to the end, so two writers can't store in one order and call OnChange in
    // the other, which would leave the older text saved. OnChange must not set a label through
    // this method: the lock it needs is still held.
    const MutexLock order(writing);
    MutexLock lock(mutex);
    (attribute == NodeLabel ? nodeLabel : location) = std::move(text);
    // The copies are made under the lock, because SetLabels may change the members as soon as it
    // is released. OnChange thus gets a pair that belonged together.
    const auto labelNow = nodeLabel;
    const auto locationNow = location;
    // Read needs this mutex. Holding it during OnChange would keep every reader waiting for the
    // disk.
    lock.Unlock();
    Subscribers().Changed({attribute});
    if (OnChange) OnChange(labelNow, locationNow);
}

void BasicInformation::SetLabels(std::string keptLabel, std::string keptLocation) {
    {
        // The values come from storage, so OnChange is not called and they aren't saved again.
        // `writing` isn't needed without that call.
        const MutexLock lock(mutex);
        nodeLabel = std::move(keptLabel);
        location = std::move(keptLocation);
    }
    // Both are reported, even if a restored text equals the old one.
    Subscribers().Changed({NodeLabel, Location});
}

BridgedDeviceBasicInformation::BridgedDeviceBasicInformation(std::string vendorName,
                                                             std::string productName,
                                                             std::string uniqueID,
                                                             std::string label)
    : VendorName(std::move(vendorName)),
      ProductName(std::move(productName)),
      UniqueID(std::move(uniqueID)),
      label(std::move(label)) {}

const dm::Info& BridgedDeviceBasicInformation::Info() const {
    using dm::Privilege;
    // One list serves all bridged devices, as it holds nothing that differs between them.
    static const dm::Info info{
        .ID = 0x0039,
        .Revision = 4,
        .Attributes = {{cluster::VendorName},
                       {cluster::ProductName},
                       {NodeLabel, Privilege::View, Privilege::Manage},
                       {Reachable},
                       {cluster::UniqueID}},
        .Events = {{reachableChangedEvent}},
    };
    return info;
}

Result<void> BridgedDeviceBasicInformation::Read(const dm::Ctx&, uint32_t attribute,
                                                 tlv::Writer& to, tlv::Tag tag) {
    const MutexLock lock(mutex);
    switch (attribute) {
        case cluster::VendorName: to.String(tag, VendorName); return {};
        case cluster::ProductName: to.String(tag, ProductName); return {};
        case NodeLabel: to.String(tag, label); return {};
        case Reachable: to.Bool(tag, reachable); return {};
        case cluster::UniqueID: to.String(tag, UniqueID); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

Result<void> BridgedDeviceBasicInformation::Write(const dm::Ctx&, uint32_t attribute,
                                                  const dm::WriteValue& value) {
    if (attribute != NodeLabel) return im::Status::UnsupportedWrite;
    TRY(const auto text, WrittenString(value, maxLabelSize));
    // The label is stored and reported before OnLabel runs, so a callback that reads the cluster
    // finds the new name. SetLabel itself doesn't call OnLabel, so a name that comes from the
    // program is not handed back to it.
    SetLabel(text);
    if (OnLabel) OnLabel(text);
    return {};
}

void BridgedDeviceBasicInformation::SetLabel(std::string next) {
    {
        const MutexLock lock(mutex);
        label = std::move(next);
    }
    // The lock ended with the block above, so a subscriber may read the label from here.
    Subscribers().Changed({NodeLabel});
}

void BridgedDeviceBasicInformation::SetReachable(bool next) {
    // The event goes out only when Store returns true, after the new value is in place. It carries
    // that value as field 0, taken from the argument and not from the member, which another thread
    // may have changed again.
    if (!Store(Reachable, &BridgedDeviceBasicInformation::reachable, next)) return;
    Subscribers().Emit(reachableChangedEvent, dm::Priority::Info,
                       Struct([next](tlv::Writer& data) { data.Bool(0, next); }));
}

}  // namespace tarnwel::cluster
