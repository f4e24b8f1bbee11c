#pragma once

#include <functional>
#include <string>

#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

// The node's maker, model and versions, and two labels that a controller may write.
class BasicInformation final : public Reporting {
public:
    struct Product {
        std::string VendorName;
        uint16_t VendorID = 0;
        std::string ProductName;
        uint16_t ProductID = 0;
        uint16_t HardwareVersion = 0;
        std::string HardwareVersionString;
        uint32_t SoftwareVersion = 0;
        std::string SoftwareVersionString;
        std::string SerialNumber;  // may be empty: then there is no such attribute
        std::string UniqueID;
    };

    explicit BasicInformation(Product product) : product(std::move(product)) {}

    // Called with both labels after a controller set one of them. Calls come one at a time and
    // may wait for the disk; the cluster can be read meanwhile. Set it before the cluster is in
    // use.
    std::function<void(const std::string& nodeLabel, const std::string& location)> OnChange;

    // Restores the saved labels.
    void SetLabels(std::string nodeLabel, std::string location);
    // A controller has set the country in another way. OnChange is called.
    void SetLocation(std::string country);

    const dm::Info& Info() const override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) override;
    void Bind(const dm::Notifier& notifier) override;

private:
    void write(uint32_t attribute, std::string text);

    const Product product;

    Mutex writing;  // keeps OnChange's calls in order; taken before `mutex`
    std::string nodeLabel GUARDED_BY(mutex);
    std::string location GUARDED_BY(mutex);
};

// A bridged device's maker and model, its name in the home, and whether it answers.
class BridgedDeviceBasicInformation final : public Reporting {
public:
    BridgedDeviceBasicInformation(std::string vendorName, std::string productName,
                                  std::string uniqueID, std::string label);

    const std::string VendorName;
    const std::string ProductName;
    const std::string UniqueID;
    // Called with the name that a controller wrote, with no lock held. Set it before the cluster is
    // in use.
    std::function<void(const std::string& label)> OnLabel;

    void SetLabel(std::string label);
    void SetReachable(bool reachable);

    const dm::Info& Info() const override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) override;

private:
    std::string label GUARDED_BY(mutex);
    bool reachable GUARDED_BY(mutex) = true;
};

}  // namespace tarnwel::cluster
