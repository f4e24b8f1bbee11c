#include "internal/helper/settings.h"

#include <algorithm>
#include <limits>
#include <string_view>
#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::helper {

namespace {

bool isReadOnly(const setting& one) { return std::holds_alternative<std::monostate>(one.Set); }
bool isSigned(const setting& one) { return std::string_view(one.Type) == "int"; }

dm::Attr attributeOf(const setting& one) {
    using dm::Privilege;
    const auto write = one.Managed ? Privilege::Manage : Privilege::Operate;
    return {.ID = one.Attribute,
            .Read = one.Managed ? Privilege::Manage : Privilege::View,
            .Write = isReadOnly(one) ? Privilege::None : write};
}

Result<int64_t> numberIn(const dm::WriteValue& value, const setting& to, bool anyInteger) {
    const tlv::Element& element = *value.Data;
    const bool cameSigned = element.Type == tlv::Type::Int;
    if (value.Append || (!cameSigned && element.Type != tlv::Type::Uint) ||
        (cameSigned && !isSigned(to) && !anyInteger)) {
        return im::Status::InvalidDataType;
    }
    constexpr uint64_t max = std::numeric_limits<int64_t>::max();
    const auto number =
        cameSigned ? element.Int : static_cast<int64_t>(std::min(element.Uint, max));
    const bool limited = to.Min != 0 || to.Max != 0;
    if (limited && (number < to.Min || number > to.Max)) return im::Status::ConstraintError;
    return number;
}

}  // namespace

ManifestSetting setting::Manifest() const {
    return {.Role = Role,
            .Attribute = Attribute,
            .Type = Type,
            .Min = Min,
            .Max = Max,
            .MaxBytes = MaxBytes,
            .Unit = Unit,
            .Scale = Scale,
            .ReadOnly = isReadOnly(*this),
            // The app recognises tokens by their type.
            .Manage = Managed && std::string_view(Type) != "token"};
}

settingsTable::settingsTable(std::vector<setting> settings, im::Status refusal, bool anyInteger)
    : Settings(std::move(settings)), Refusal(refusal), AnyInteger(anyInteger) {
    Info.ID = settingsCluster;
    for (const auto& one : Settings) Info.Attributes.push_back(attributeOf(one));
}

const setting* settingsTable::Find(uint32_t attribute) const {
    for (const auto& one : Settings) {
        if (one.Attribute == attribute) return &one;
    }
    return nullptr;
}

Result<void> settings::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    const setting* found = table.Find(attribute);
    if (found == nullptr) return im::Status::UnsupportedAttribute;
    const settingValue value = found->Get(accessory);
    if (const auto* text = std::get_if<std::string>(&value)) {
        to.String(tag, *text);
    } else if (const auto* number = std::get_if<int64_t>(&value); number == nullptr) {
        to.Null(tag);
    } else if (isSigned(*found)) {
        to.Int(tag, *number);
    } else {
        to.Uint(tag, static_cast<uint64_t>(*number));
    }
    return {};
}

Result<void> settings::Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) {
    const setting* found = table.Find(attribute);
    if (found == nullptr || isReadOnly(*found)) return im::Status::UnsupportedWrite;
    Result<void> done;
    if (const auto* set = std::get_if<setting::text>(&found->Set)) {
        TRY(const auto text, cluster::WriteString(value, static_cast<size_t>(found->MaxBytes)));
        done = (*set)(accessory, text);
    } else {
        TRY(const auto number, numberIn(value, *found, table.AnyInteger));
        done = std::get<setting::number>(found->Set)(accessory, number);
    }
    if (!done && im::StatusOf(done.error()).Status == im::Status::Failure) return table.Refusal;
    return done;
}

}  // namespace tarnwel::helper
