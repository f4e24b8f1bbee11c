#include "homekit/hap/makers.h"

#include <utility>

namespace tarnwel::hap {

namespace {

// A choice among the given numbers that starts at the first.
CharacteristicPtr chosen(NumberMaker maker, std::vector<int64_t> valid) {
    maker.Initial = valid.empty() ? 0 : static_cast<double>(valid.front());
    auto made = maker();
    made->ValidValues = std::move(valid);
    return made;
}

std::string textOr(const std::string& text, const char* otherwise) {
    return text.empty() ? otherwise : text;
}

}  // namespace

CharacteristicPtr NewChar(std::string_view type, ValueFormat format, Permissions perms,
                          const Value& initial) {
    return std::make_shared<Characteristic>(std::string(type), format, perms, initial);
}

CharacteristicPtr TLV(std::string_view type, const Bytes& initial, Permissions perms) {
    return NewChar(type, ValueFormat::Tlv8, perms, initial);
}

CharacteristicPtr NumberMaker::operator()() const {
    auto made = NewChar(Type, Format, Perms, Initial);
    made->Unit = Unit;
    if (Bounded) {
        made->Min = Min;
        made->Max = Max;
    }
    if (Step > 0) made->Step = Step;
    for (const auto value : Valid) {
        if (value >= 0) made->ValidValues.push_back(value);
    }
    return made;
}

CharacteristicPtr TextMaker::operator()(const std::string& text) const {
    return NewChar(Type, ValueFormat::String, Perms, text);
}

CharacteristicPtr TlvMaker::operator()(const Bytes& initial) const {
    return TLV(Type, initial, Perms);
}

CharacteristicPtr SwitchEvent() {
    auto made = NewChar("73", ValueFormat::Uint8, ReadNotify, {});
    made->Min = 0;
    made->Max = 2;
    made->Step = 1;
    made->ValidValues = {0};
    return made;
}

CharacteristicPtr ServiceLabelIndex(int index) {
    NumberMaker maker{"CB", ValueFormat::Uint8, Read, static_cast<double>(index)};
    maker.Bounded = true;
    maker.Min = 1;
    maker.Max = 255;
    maker.Step = 1;
    return maker();
}

CharacteristicPtr ValveType(int type) { return enumChar("D5", 3, ReadNotify, type)(); }

CharacteristicPtr SensorUUID(const std::array<uint8_t, 16>& id) {
    return NewChar("805B", ValueFormat::Data, Read, Bytes(id.begin(), id.end()));
}

CharacteristicPtr ColorTemperature(int min, int max) {
    if (min <= 0) min = 140;
    if (max <= 0) max = 500;
    auto made = NewChar("CE", ValueFormat::Int, ReadWriteNotify, min + (max - min) / 2);
    made->Min = min;
    made->Max = max;
    made->Step = 1;
    return made;
}

CharacteristicPtr TargetTemperature(double min, double max) {
    if (min <= 0) min = 10;
    if (max <= 0) max = 38;
    return NumberMaker{"35", ValueFormat::Float, ReadWriteNotify, min, "celsius", true, min, max,
                       0.1}();
}

CharacteristicPtr TargetHeatingCooling(std::vector<int64_t> valid) {
    auto made = enumChar("33", 3, ReadWriteNotify)();
    made->ValidValues = std::move(valid);
    return made;
}

CharacteristicPtr TargetHumidifierState(std::vector<int64_t> valid) {
    return chosen(enumChar("B4", 2, ReadWriteNotify), std::move(valid));
}

CharacteristicPtr DisplayUnits(std::vector<int64_t> valid) {
    return chosen(enumChar("36", 1, ReadWriteNotify), std::move(valid));
}

CharacteristicPtr WebRTCControl(std::string_view type) {
    return TLV(type, {}, Read | Write | WriteResponse);
}

ServicePtr NewInfo(const Info& info) {
    auto identify = NewChar("14", ValueFormat::Bool, Write, false);
    identify->OnWrite = [call = info.Identify](const Value&) -> Result<void> {
        if (call) call();
        return {};
    };
    auto service = std::make_shared<Service>();
    service->Type = "3E";
    service->IID = 1;
    service->Chars = {identify,
                      TextMaker{"20"}(textOr(info.Manufacturer, "Default-Manufacturer")),
                      TextMaker{"21"}(textOr(info.Model, "Default-Model")),
                      Name(info.Name),
                      TextMaker{"30"}(textOr(info.Serial, "Default-SerialNumber")),
                      TextMaker{"52"}(textOr(info.Firmware, "1.0.0"))};
    return service;
}

ServicePtr NewProtocolInfo() {
    auto service = std::make_shared<Service>();
    service->Type = "A2";
    service->Chars = {Version("1.1.0")};
    return service;
}

}  // namespace tarnwel::hap
