#include "internal/driver/kit/television.h"

#include <utility>

namespace tarnwel::driver::tv {

namespace type = hap::characteristic;

namespace {

constexpr Duration startTime = std::chrono::seconds(30);
constexpr Duration turnTimeout = std::chrono::seconds(10);

}  // namespace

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
        const auto write = held.Write(written);
        auto done = action(written);
        if (!done) held.Fail(write);
        return done;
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

Power::Power(Context life, Poller& poller, const hap::CharacteristicPtr& active, Actions actions)
    : life(std::move(life)),
      poller(poller),
      actions(std::move(actions)),
      held(this->life.Time(), active, startTime) {
    OnWrite(held, [this](int64_t on) { return write(on == 1); });
}

Result<void> Power::write(bool on) {
    TRY(const auto mine, turns.Take(Scope(life, turnTimeout)));
    auto done = on ? actions.Wake() : turnOff();
    poller.Wake();
    if (!on || !done) return done;

    const MutexLock lock(mutex);
    isUnwanted = false;
    startsUntil = life.Time().Now().Mono + startTime;
    return {};
}

Result<void> Power::turnOff() {
    TRY(const bool heard, actions.TurnOff());
    const MutexLock lock(mutex);
    isUnwanted = !heard;
    return {};
}

void Power::Answer(bool on) {
    held.Answer(on ? 1 : 0);

    MutexLock lock(mutex);
    const bool starts = !on && life.Time().Now().Mono < startsUntil;
    const bool mustGo = on && isUnwanted;
    if (!starts) isUnwanted = false;
    lock.Unlock();

    const bool isUnconfirmed = Char()->Value().WholeOr() != (on ? 1 : 0);
    if (starts || isUnconfirmed) poller.Wake();
    if (mustGo) (void)write(false);  // if that fails, Home will see that it is on
}

}  // namespace tarnwel::driver::tv
