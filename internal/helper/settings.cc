/*
 * Serves the settings of an accessory as attributes of one cluster. A settingsTable derives the
 * attribute list from the settings once, when it is built. Read and Write look up the attribute
 * there and go through the setting's getter or setter, and Write checks type and limits before the
 * setter sees a value.
 */
#include "internal/helper/settings.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::helper {

namespace {

bool isSigned(const ManifestSetting& one) { return one.Type == "int"; }

dm::Attr attributeOf(const ManifestSetting& one) {
    using dm::Privilege;
    const bool isManaged = one.Manage || one.Type == "token";  // the app knows that of tokens
    const auto write = isManaged ? Privilege::Manage : Privilege::Operate;
    return {.ID = one.Attribute,
            .Read = isManaged ? Privilege::Manage : Privilege::View,
            .Write = one.ReadOnly ? Privilege::None : write};
}

// A signed value is accepted for a signed setting, or for any if the kind allows it. An unsigned
// one is accepted for both, since a controller may send 5 either way.
Result<int64_t> numberIn(const dm::WriteValue& value, const ManifestSetting& to, bool anyInteger) {
    const tlv::Element& element = *value.Data;
    const bool cameSigned = element.Type == tlv::Type::Int;
    if (value.Append || (!cameSigned && element.Type != tlv::Type::Uint) ||
        (cameSigned && !isSigned(to) && !anyInteger)) {
        return im::Status::InvalidDataType;
    }
    constexpr uint64_t max = std::numeric_limits<int64_t>::max();
    // Unsigned values above the largest int64_t are cut to it. A plain cast would make them
    // negative, and they could slip past an upper limit.
    const auto number =
        cameSigned ? element.Int : static_cast<int64_t>(std::min(element.Uint, max));
    const bool limited = to.Min != 0 || to.Max != 0;
    if (limited && (number < to.Min || number > to.Max)) return im::Status::ConstraintError;
    return number;
}

}  // namespace

setting::setting(std::string role, uint32_t attribute, ManifestSetting form, getter get, setter set)
    : Form(std::move(form)), Get(std::move(get)), Set(std::move(set)) {
    Form.Role = std::move(role);
    Form.Attribute = attribute;
    // This looks at the member, as the parameter has already been moved from.
    Form.ReadOnly = std::holds_alternative<std::monostate>(Set);
}

settingsTable::settingsTable(std::vector<setting> settings, bool anyInteger)
    : Settings(std::move(settings)), AnyInteger(anyInteger) {
    Info.ID = settingsCluster;
    // The list isn't updated later, so a setting added to Settings afterwards would be missing in
    // Info.
    for (const auto& one : Settings) Info.Attributes.push_back(attributeOf(one.Form));
}

// The pointer leads into Settings and is valid only while that vector stays unchanged. It is null
// for an unknown attribute.
const setting* settingsTable::Find(uint32_t attribute) const {
    for (const auto& one : Settings) {
        if (one.Form.Attribute == attribute) return &one;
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
    } else if (isSigned(found->Form)) {
        // The type comes from the form and not from the value, so a signed setting is sent as
        // signed even when it is positive.
        to.Int(tag, *number);
    } else {
        to.Uint(tag, static_cast<uint64_t>(*number));
    }
    return {};
}

Result<void> settings::Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) {
    const setting* found = table.Find(attribute);
    // Read-only settings have no setter. As they leave here, the setter below is either a text or
    // a number.
    if (found == nullptr || found->Form.ReadOnly) return im::Status::UnsupportedWrite;
    Result<void> done;
    if (const auto* set = std::get_if<setting::text>(&found->Set)) {
        TRY(const auto text,
            cluster::WrittenString(value, static_cast<size_t>(found->Form.MaxBytes)));
        done = (*set)(accessory, text);
    } else {
        TRY(const auto number, numberIn(value, found->Form, table.AnyInteger));
        done = std::get<setting::number>(found->Set)(accessory, number);
    }
    // The text "number:1," passes the length check, but the parser's error has no status of its
    // own and so ends here.
    if (!done && im::StatusOf(done.error()).Status == im::Status::Failure)
        return im::Status::ConstraintError;
    return done;
}

}  // namespace tarnwel::helper
