#include "internal/driver/kit/television.h"

#include <utility>

namespace tarnwel::driver::tv {

namespace type = hap::characteristic;

namespace {

constexpr Duration patience = std::chrono::seconds(30);  // for a TV that starts
// For this long a TV that was turned off may still report "on".
constexpr Duration offTime = std::chrono::seconds(10);
constexpr Duration turnTimeout = std::chrono::seconds(10);

// The same characteristic, but without a value until one is known.
hap::CharacteristicPtr withoutValue(const hap::CharacteristicPtr& made) {
    auto bare =
        std::make_shared<hap::Characteristic>(made->Type, made->Format, made->Perms, hap::Value());
    bare->Min = made->Min;
    bare->Max = made->Max;
    bare->Step = made->Step;
    bare->ValidValues = made->ValidValues;
    return bare;
}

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
      held(this->life.Time(), withoutValue(active), patience) {
    OnWrite(held, [this](int64_t on) { return write(on == 1); });
    Char()->OnRead = [this]() -> Result<hap::Value> {
        auto value = Char()->Value();
        if (value.IsNothing()) return hap::Fail(hap::Status::Unreachable);
        return value;
    };
}

Result<void> Power::write(bool on) {
    TRY(const auto mine, turns.Take(Scope(life, turnTimeout)));
    MutexLock lock(mutex);
    wish = on;
    wishUntil = now() + patience;
    if (on) startsUntil = wishUntil;
    lock.Unlock();

    auto done = carryOut(on);
    poller.Wake();
    return done;
}

// The caller holds the turn.
Result<void> Power::carryOut(bool on) {
    MutexLock lock(mutex);
    // On some TVs a second "off" turns the TV on again.
    if (!on && now() < goesOffUntil) return {};
    lock.Unlock();

    const auto heard = on ? actions.Wake().map([] { return true; }) : actions.TurnOff();
    lock.Lock();
    if (!heard) wish.reset();
    if (!on && heard.value_or(false)) goesOffUntil = now() + offTime;
    return heard ? Result<void>() : heard.error();
}

void Power::Answer(const Result<bool>& on) {
    silences = on ? 0 : silences + 1;
    if (silences == 1) return poller.Wake();
    const bool isOn = on.value_or(false);
    held.Answer(isOn ? 1 : 0);
    if (const auto wanted = unfulfilled(isOn)) repeat(*wanted);
}

// Returns the wish if it must be sent again. While there is a wish, the TV is polled soon.
std::optional<bool> Power::unfulfilled(bool isOn) {
    const MutexLock lock(mutex);
    if (!isOn) goesOffUntil = MonoTime::min();
    const bool goesOff = now() < goesOffUntil;
    if (isOn && !goesOff) startsUntil = MonoTime::min();
    const bool isClear = isOn ? !goesOff : now() >= startsUntil;

    if (now() >= wishUntil || (wish == isOn && isClear)) wish.reset();
    if (!wish) return {};
    poller.Wake();
    return wish == isOn || goesOff ? std::nullopt : wish;
}

void Power::repeat(bool on) {
    const auto mine = turns.Take(Scope(life, turnTimeout));
    MutexLock lock(mutex);
    const bool stillWanted = mine && wish == on;  // Home may have written meanwhile
    lock.Unlock();
    if (stillWanted) (void)carryOut(on);  // after a failure the next poll shows the true state
}

}  // namespace tarnwel::driver::tv
