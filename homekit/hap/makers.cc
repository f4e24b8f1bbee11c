/*
 * Turns rows of settings into new characteristics, and groups characteristics into services.
 * FlagMaker, TextMaker and TlvMaker call NewChar themselves, while EnumMaker and PercentMaker fill
 * in a NumberMaker, whose call adds unit, bounds, step and valid values to what NewChar returns.
 * Below them, functions build a row on the spot where a list or an argument is needed. No state is
 * shared between calls: each gives an object of its own, so accessories don't affect one another
 * through a row.
 */
#include "homekit/hap/makers.h"

#include <utility>

#include "base/utf8.h"
#include "homekit/hap/wire.h"

namespace tarnwel::hap {

namespace {

// A writable choice whose initial value is the first valid one.
CharacteristicPtr choice(TypeCode type, int max, std::vector<int64_t> valid) {
    // Read before the list is moved away below. {2, 1} starts at 2, and an empty list starts at 0.
    const int first = valid.empty() ? 0 : static_cast<int>(valid.front());
    return EnumMaker{
        .Type = type, .Perms = ReadWriteNotify, .Max = max, .Initial = first}(std::move(valid));
}

// Only an empty text gives way to the default; one made of spaces stays.
CharacteristicPtr textOr(TypeCode type, const std::string& text, const char* otherwise) {
    return TextMaker{.Type = type}(text.empty() ? otherwise : text);
}

}  // namespace

CharacteristicPtr NewChar(TypeCode type, ValueFormat format, Permissions perms,
                          const Value& initial) {
    return std::make_shared<Characteristic>(std::string(type), format, perms, initial);
}

CharacteristicPtr FlagMaker::operator()() const {
    return NewChar(Type, ValueFormat::Bool, Perms, Initial);
}

CharacteristicPtr EnumMaker::operator()(std::vector<int64_t> validValues) const {
    // Format stays at NumberMaker's Uint8 and Unit stays empty. A Max of 2 without a list gives
    // the range 0 to 2 and leaves ValidValues empty.
    const NumberMaker number{.Type = Type,
                             .Perms = Perms,
                             .Range = {.Min = 0, .Max = Max, .Step = 1},
                             .Initial = Initial};
    return number(std::move(validValues));
}

CharacteristicPtr PercentMaker::operator()() const {
    return NumberMaker{.Type = Type,
                       .Format = Format,
                       .Perms = Perms,
                       .Unit = unit::Percentage,
                       .Range = {.Min = 0, .Max = 100, .Step = 1},
                       .Initial = Initial}();
}

CharacteristicPtr NumberMaker::operator()(std::vector<int64_t> validValues) const {
    // An Initial of 0 is a value like any other; only std::nullopt leads to the empty Value().
    auto made = NewChar(Type, Format, Perms, Initial ? Value(*Initial) : Value());
    made->Unit = Unit;
    made->Min = Range.Min;
    made->Max = Range.Max;
    made->Step = Range.Step;
    made->ValidValues = std::move(validValues);
    return made;
}

// The name may come from a cloud, and have any length.
CharacteristicPtr TextMaker::operator()(const std::string& text) const {
    return NewChar(Type, ValueFormat::String, Perms, FirstCharacters(text, maxTextCharacters));
}

CharacteristicPtr TlvMaker::operator()(const Bytes& initial) const {
    auto made = NewChar(Type, ValueFormat::Tlv8, Perms, initial);
    made->AnswersEachWriter = AnswersEachWriter;
    return made;
}

CharacteristicPtr Active() { return choice(characteristic::Active, 1, {0, 1}); }

CharacteristicPtr SecurityTargetState() {
    constexpr int atHome = 0;
    constexpr int away = 1;
    constexpr int disarmed = 3;
    // Doesn't use choice(), which would start at atHome, the first value listed. Max has to be 3
    // to include disarmed, so the range also spans 2, and only the list leaves that out.
    return EnumMaker{.Type = characteristic::SecurityTargetState,
                     .Perms = ReadWriteNotify,
                     .Max = disarmed,
                     .Initial = disarmed}({atHome, away, disarmed});
}

CharacteristicPtr SwitchEvent() {
    // The range runs to 2, but SinglePress is the one value listed as valid. std::nullopt replaces
    // NumberMaker's default of 0, which reads would otherwise give.
    return NumberMaker{.Type = characteristic::SwitchEvent,
                       .Range = {.Min = 0, .Max = 2, .Step = 1},
                       .Initial = std::nullopt}({SinglePress});
}

CharacteristicPtr ServiceLabelIndex(int index) {
    // The index isn't clamped here, so the caller has to keep it within 1 to 255.
    return NumberMaker{.Type = characteristic::ServiceLabelIndex,
                       .Perms = Read,
                       .Range = {.Min = 1, .Max = 255, .Step = 1},
                       .Initial = index}();
}

CharacteristicPtr ValveType(int type) {
    return EnumMaker{.Type = characteristic::ValveType, .Max = 3, .Initial = type}();
}

CharacteristicPtr SensorUUID(const std::array<uint8_t, 16>& id) {
    return NewChar(characteristic::SensorUUID, ValueFormat::Data, Read,
                   Bytes(id.begin(), id.end()));
}

CharacteristicPtr ColorTemperature(int min, int max) {
    // Each bound falls back on its own, and a negative one counts as not given. (200, 0) gives 200
    // to 500 and starts in the middle, at 350; (0, 0) starts at 320.
    if (min <= 0) min = 140;
    if (max <= 0) max = 500;
    return NumberMaker{.Type = characteristic::ColorTemperature,
                       .Format = ValueFormat::Int,
                       .Perms = ReadWriteNotify,
                       .Range = {.Min = min, .Max = max, .Step = 1},
                       .Initial = min + (max - min) / 2}();
}

CharacteristicPtr TargetTemperature(double min, double max) {
    // A bound of 0 or less counts as not given, so the range can't begin at or below 0 °C. (0, 30)
    // gives 10 to 30 and starts at 10.
    if (min <= 0) min = 10;
    if (max <= 0) max = 38;
    return NumberMaker{.Type = characteristic::TargetTemperature,
                       .Format = ValueFormat::Float,
                       .Perms = ReadWriteNotify,
                       .Unit = unit::Celsius,
                       .Range = {.Min = min, .Max = max, .Step = 0.1},
                       .Initial = min}();
}

CharacteristicPtr TargetHeatingCooling(std::vector<int64_t> valid) {
    // Starts at 0 whichever values are valid, since it goes to EnumMaker directly and not through
    // choice().
    return EnumMaker{.Type = characteristic::TargetHeatingCooling,
                     .Perms = ReadWriteNotify,
                     .Max = 3}(std::move(valid));
}

CharacteristicPtr TargetHumidifierState(std::vector<int64_t> valid) {
    return choice(characteristic::TargetHumidifierState, 2, std::move(valid));
}

CharacteristicPtr DisplayUnits(std::vector<int64_t> valid) {
    return choice(characteristic::DisplayUnits, 1, std::move(valid));
}

CharacteristicPtr WebRTCControl(TypeCode type) {
    return TlvMaker{.Type = type, .Perms = Read | Write | WriteResponse}();
}

ServicePtr NewService(TypeCode type, std::vector<CharacteristicPtr> characteristics) {
    auto made = std::make_shared<Service>();
    made->Type = type;
    made->Chars = std::move(characteristics);
    // Closes the gaps and keeps the order of the rest: {a, null, b} becomes {a, b}.
    std::erase(made->Chars, nullptr);
    return made;
}

ServicePtr NewInfo(const Info& info) {
    const auto identify = FlagMaker{.Type = characteristic::Identify, .Perms = Write}();
    // Holds its own copy of the callback, so info may be gone when a write comes. Calling an empty
    // std::function would throw, hence the check; such a write succeeds and does nothing. The
    // written value isn't looked at.
    identify->OnWrite = [call = info.Identify](const Value&) -> Result<void> {
        if (call) call();
        return {};
    };
    // Name has no default text, unlike its neighbors: an empty one stays empty.
    auto made = NewService(
        service::AccessoryInformation,
        {identify, textOr(characteristic::Manufacturer, info.Manufacturer, "Default-Manufacturer"),
         textOr(characteristic::Model, info.Model, "Default-Model"), Name(info.Name),
         textOr(characteristic::SerialNumber, info.Serial, "Default-SerialNumber"),
         textOr(characteristic::FirmwareRevision, info.Firmware, "1.0.0")});
    // HomeKit expects the accessory information service to have instance id 1, so this can't be
    // left to the order of services.
    made->IID = 1;
    return made;
}

ServicePtr NewProtocolInfo() {
    // Server::TXT advertises the same protocol as pv=1.1, so the two have to change together.
    return NewService(service::ProtocolInformation, {Version("1.1.0")});
}

}  // namespace tarnwel::hap
