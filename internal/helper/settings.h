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
    using getter = std::function<settingValue(int accessory)>;
    using number = std::function<Result<void>(int accessory, int64_t value)>;
    using text = std::function<Result<void>(int accessory, const std::string& value)>;
    // Empty for a read-only setting. It gets values within the limits, or any number if both limits
    // are 0. If its error isn't a status, the controller gets CONSTRAINT_ERROR.
    using setter = std::variant<std::monostate, number, text>;

    // `form` has the rest of the manifest's entry.
    setting(std::string role, uint32_t attribute, ManifestSetting form, getter get,
            setter set = {});

    ManifestSetting Form;
    getter Get;
    setter Set;
};

// The settings of one kind.
struct settingsTable {
    settingsTable() = default;
    explicit settingsTable(std::vector<setting> settings, bool anyInteger);
    const setting* Find(uint32_t attribute) const;

    std::vector<setting> Settings;
    bool AnyInteger = false;
    dm::Info Info;  // generated from the settings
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
