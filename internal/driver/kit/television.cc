#include "internal/driver/kit/television.h"

#include <utility>

namespace tarnwel::driver::tv {

namespace type = hap::characteristic;

hap::CharacteristicPtr VolumeControlType(int kind) {
    return hap::EnumMaker{
        .Type = type::VolumeControlType, .Max = AbsoluteVolume, .Initial = kind}();
}

hap::CharacteristicPtr InputSourceType(int kind) {
    return hap::EnumMaker{
        .Type = type::InputSourceType, .Max = ApplicationInput, .Initial = kind}();
}

hap::CharacteristicPtr Identifier(size_t number) {
    return hap::NewChar(type::Identifier, hap::ValueFormat::Uint32, hap::Read, number);
}

hap::CharacteristicPtr ActiveIdentifier(size_t number) {
    return hap::NewChar(type::ActiveIdentifier, hap::ValueFormat::Uint32, hap::ReadWriteNotify,
                        number);
}

hap::CharacteristicPtr Unbounded(hap::TypeCode type, hap::Permissions perms, int initial) {
    return hap::NewChar(type, hap::ValueFormat::Uint8, perms, initial);
}

hap::CharacteristicPtr OnWrite(hap::CharacteristicPtr characteristic,
                               std::function<Result<void>(int64_t)> action) {
    characteristic->OnWrite = [action = std::move(action)](const hap::Value& written) {
        return action(written.WholeOr(written.TruthOr() ? 1 : 0));
    };
    return characteristic;
}

hap::CharacteristicPtr OnWrite(Hold& held, std::function<Result<void>(int64_t)> action) {
    return OnWrite(held.Char, [&held, action = std::move(action)](int64_t written) {
        return held.Send(written, [&] { return action(written); });
    });
}

hap::CharacteristicPtr OnKey(hap::CharacteristicPtr remoteKey, std::span<const KeyCode> table,
                             std::function<Result<void>(std::string_view code)> press) {
    return OnWrite(std::move(remoteKey),
                   [table, press = std::move(press)](int64_t written) -> Result<void> {
                       for (const auto& row : table) {
                           if (static_cast<int64_t>(row.Key) == written) return press(row.Code);
                       }
                       return {};
                   });
}

}  // namespace tarnwel::driver::tv
