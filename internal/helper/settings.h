#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <variant>
#include <vector>

#include "internal/helper/manifest.h"
#include "matter/cluster/reporting.h"

namespace tarnwel::helper {

inline constexpr uint32_t settingsCluster = 0xFFF1FC00;  // a cluster of our own

// A setting's value: null, a whole number or a text.
using settingValue = std::variant<std::monostate, int64_t, std::string>;

// One setting of every accessory of a kind. It defines the attribute for controllers, the checks of
// written values, and the setting's entry in the manifest.
struct setting {
    using number = std::function<Result<void>(int accessory, int64_t value)>;
    using text = std::function<Result<void>(int accessory, const std::string& value)>;

    const char* Role;
    uint32_t Attribute;
    const char* Type;  // see ManifestSetting; "int" numbers are signed
    int64_t Min = 0;   // limits of a number; if both are 0, Set checks it
    int64_t Max = 0;
    int64_t MaxBytes = 0;  // limit of a text
    const char* Unit = "";
    int64_t Scale = 0;
    bool Managed = false;  // only for controllers that may manage the bridge

    std::function<settingValue(int accessory)> Get;
    // Empty for a read-only setting. It gets values within the limits. If the error is a status,
    // the controller gets it; otherwise it gets settingsTable::Refusal.
    std::variant<std::monostate, number, text> Set;

    ManifestSetting Manifest() const;
};

// The settings of one kind.
struct settingsTable {
    std::vector<setting> Settings;
    im::Status Refusal = im::Status::Failure;
    bool AnyInteger = false;  // "uint" settings also accept signed integers

    dm::Info Info;  // generated from the settings

    settingsTable() = default;
    explicit settingsTable(std::vector<setting> settings, im::Status refusal = im::Status::Failure,
                           bool anyInteger = false);
    const setting* Find(uint32_t attribute) const;
};

// The settings of one accessory, for the home app. `table` must outlive it.
class settings final : public cluster::Reporting {
public:
    settings(const settingsTable& table, int accessory) : table(table), accessory(accessory) {}

    void Changed(const std::vector<uint32_t>& attributes) { Subscribers().Changed(attributes); }

    const dm::Info& Info() const override { return table.Info; }
    Result<void> Read(const dm::Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                      tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx& ctx, uint32_t attribute,
                       const dm::WriteValue& value) override;

private:
    const settingsTable& table;
    const int accessory;
};

}  // namespace tarnwel::helper
