/*
 * Keeps the values of an accessory's characteristics and passes their changes on. A controller's
 * write goes through checkWrite, which coerces it, then write, which calls the driver and stores
 * the result, then sendEvent. The driver's own values come in through SetValue, Update or Restore.
 * Both paths end in store, where a count of the driver's stores keeps an older answer from
 * replacing a newer value. An Accessory turns answers and silences into a Presence and hands it
 * down to its characteristics. Watchers and the publisher are called after the characteristic's
 * mutex is released, because they may read it again.
 */
#include "homekit/hap/accessory.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "base/utf8.h"
#include "homekit/hap/wire.h"

namespace tarnwel::hap {

// Searches from the end, so the last write wins: with A=1, B=2, A=3 in the request, A gives 3.
// Characteristics are compared by address, not by type.
std::optional<Value> Session::AlsoWrites(const Characteristic& other) const {
    const auto last = std::find_if(Request.rbegin(), Request.rend(),
                                   [&](const Written& one) { return one.To == &other; });
    return last != Request.rend() ? std::optional(last->Value) : std::nullopt;
}

void watcherList::add(std::weak_ptr<Watcher> watcher) {
    const MutexLock lock(mutex);
    all.push_back(std::move(watcher));
}

void watcherList::tell() const {
    MutexLock lock(mutex);
    // Works on a copy, so that a watcher may add another one from Changed without meeting the
    // locked mutex. One that is added meanwhile hears only of the next change.
    const auto told = all;
    lock.Unlock();
    for (const auto& watcher : told) {
        if (const auto live = watcher.lock()) live->Changed();
    }
}

// An initial value doesn't count as stored: isInitial stays true until store runs, and IsKnown
// depends on that. Nothing is kept as it is instead of being normalized.
Characteristic::Characteristic(std::string type, ValueFormat format, Permissions perms,
                               const hap::Value& initial)
    : Type(std::move(type)),
      Format(format),
      Perms(perms),
      value(initial.IsNothing() ? initial : Normalize(format, initial)) {}

Value Characteristic::Value() const {
    const MutexLock lock(mutex);
    return shown();
}

Value Characteristic::Own() const {
    const MutexLock lock(mutex);
    return value;
}

Value Characteristic::Wanted() const {
    const MutexLock lock(mutex);
    return wanted.value_or(shown());
}

// Exists while the driver handles a written value. If there are several, the latest counts.
class Characteristic::wish {
public:
    wish(Characteristic& of, const hap::Value& written) : of(of) {
        const MutexLock lock(of.mutex);
        // With two overlapping writes, the first gets number 1 and the second 2. When the first
        // ends, 1 is no longer the latest, so its destructor leaves the second's wanted value
        // alone.
        of.wanted = written;
        number = ++of.wishes;
    }
    ~wish() {
        MutexLock lock(of.mutex);
        if (number != of.wishes) return;
        // If the stored value equals the wish, Wanted stays the same when the wish ends.
        // Otherwise, as after a refusal by the driver, Wanted falls back to another value and the
        // watchers must hear of it.
        const bool cameTrue = std::exchange(of.wanted, std::nullopt) == of.value;
        lock.Unlock();
        if (!cameTrue) of.watchers.tell();
    }

private:
    Characteristic& of;
    uint64_t number = 0;
};

// Storing the value that is already shown sends no event. For a button, whose equal presses all
// count, use Send.
void Characteristic::SetValue(const hap::Value& next) {
    if (store(Normalize(Format, next))) sendEvent();
}

void Characteristic::sendEvent() const {
    if (const auto server = publishedBy()) server->SendEvent(*this, {});
}

void Characteristic::endRefusal() const {
    if (Value().IsNothing()) return;  // of a button, whose every event is a press
    if (const auto server = publishedBy()) server->EndRefusal(*this);
}

void Characteristic::Update(const hap::Value& next) { store(Normalize(Format, next)); }

// Expecting generation 0 means that this does nothing once the driver has stored a value.
// Controllers' writes don't raise the generation, so call it before they can write, or the old
// value replaces theirs.
void Characteristic::Restore(const hap::Value& last) { store(Normalize(Format, last), 0); }

bool Characteristic::IsFixed() const {
    static constexpr TypeCode types[] = {
        characteristic::CurrentVisibilityState, characteristic::InputSourceType,
        characteristic::SleepDiscoveryMode,     characteristic::ValveType,
        characteristic::VolumeControlType,
    };
    return std::ranges::count(types, Type) > 0;
}

// A switch has a state that people can change, even if it is made up. But nobody may be told a
// made-up reading, nor that an alarm is off or a door unlocked. A text is a name, not a reading.
bool Characteristic::IsKnown() const {
    if (IsFixed()) return true;
    const MutexLock lock(mutex);
    // A stored value is known. An initial one that ComesLate is not, even while the device is
    // There.
    if (!isInitial || ComesLate) return !isInitial;
    const bool isReading = (Perms & Write) == 0 || Type == characteristic::SecurityTargetState ||
                           Type == characteristic::LockTargetState ||
                           Type == characteristic::TargetDoorState;
    // Reached only with an initial value. A read-only Bool with Notify is unknown while its device
    // is Unheard, but a writable switch is known. The comparison with Float relies on the order of
    // ValueFormat, with the texts after the numbers.
    return presence == hap::Presence::There || (Perms & Notify) == 0 ||
           Format > ValueFormat::Float || !isReading;
}

// The fault and the status say themselves that something is wrong.
bool Characteristic::IsTold() const {
    return Type == characteristic::StatusFault || Type == characteristic::StatusActive ||
           (presence != hap::Presence::Away && IsKnown());
}

// Covers the driver's value without replacing it: a fault of 0 shows as 1 while the device is
// Unheard or Away, and as 0 again once it is There.
Value Characteristic::shown() const {
    const bool isFault = Type == characteristic::StatusFault && presence != hap::Presence::There;
    return isFault ? hap::Value(1) : value;
}

void Characteristic::setPresence(hap::Presence now) {
    MutexLock lock(mutex);
    // The values shown before and after are compared under one lock, so a store on another thread
    // can't slip in between and be taken for the effect of the presence.
    const auto before = shown();
    presence = now;
    if (now != hap::Presence::There) outages++;
    const bool isNews = shown() != before;
    lock.Unlock();
    // Even when the value shown stays the same, it may have become readable, so subscribers whose
    // read was refused may be due an answer.
    if (!isNews) return endRefusal();
    watchers.tell();
    sendEvent();
}

void Characteristic::Send(const hap::Value& sent) const {
    if (const auto server = publishedBy()) server->SendEvent(*this, Normalize(Format, sent));
}

void Characteristic::publish(std::weak_ptr<Publisher> by, uint64_t accessory) {
    const MutexLock lock(mutex);
    publisher = std::move(by);
    aid = accessory;
}

key Characteristic::name() const {
    const MutexLock lock(mutex);
    return {aid, IID};
}

// Returns an owning pointer, so the publisher lives through the call that follows, while the mutex
// is already free. Null before publication or after the publisher is gone.
std::shared_ptr<Publisher> Characteristic::publishedBy() const {
    const MutexLock lock(mutex);
    return publisher.lock();
}

Result<Value> Characteristic::read() {
    if (OnRead) {
        // Taken before OnRead, which may be slow. If the generation is 4 here and the driver
        // stores a value meanwhile, it becomes 5, the answer is dropped and the driver's value is
        // returned. If OnRead fails, the stored value stays.
        const uint64_t before = generation();
        TRY(const auto now, OnRead());
        store(Normalize(Format, now), before);
    }
    return Value();
}

bool Characteristic::store(const hap::Value& next, std::optional<uint64_t> expected) {
    MutexLock lock(mutex);
    if (expected && stores != *expected) return false;
    // A controller's write doesn't count here: if two writes overlap, the device has the one that
    // ends last.
    if (!expected) stores++;
    // Compares what is shown, not what is stored. A StatusFault that goes from 1 to 0 while the
    // device is Away still shows 1, so it is no news, but the 0 is kept for later.
    const auto before = shown();
    value = next;
    const bool isNews = shown() != before;
    const bool isFirst = std::exchange(isInitial, false);
    lock.Unlock();
    // The first store counts even with an equal value, because it can make the characteristic
    // known.
    if (isNews || isFirst) watchers.tell();
    if (isFirst && !isNews) endRefusal();  // no event follows
    return isNews;
}

uint64_t Characteristic::generation() const {
    const MutexLock lock(mutex);
    return stores;
}

// The order decides which status a controller gets: a read-only characteristic reports ReadOnly
// even when its device is away, and a bad value is reported only if the device can be reached.
Result<Value> Characteristic::checkWrite(const hap::Value& written, bool reachable) const {
    if ((Perms & Write) == 0) return Fail(Status::ReadOnly);
    if (!reachable) return Fail(Status::Unreachable);
    auto checked = coerce(written);
    if (!checked) return Fail(Status::InvalidValue);
    return *std::move(checked);
}

Result<Characteristic::stored> Characteristic::write(const hap::Value& next,
                                                     const Session& writer) {
    // Must stand before the driver's call and live until the return, so that Wanted gives the new
    // value meanwhile. Its destructor also clears the wish when OnWrite fails.
    const wish current(*this, next);
    const uint64_t before = generation();
    hap::Value taken = next;
    if (OnWrite) {
        TRY(const auto kept, OnWrite(next, writer));
        taken = Normalize(Format, kept);
    }
    // If the driver calls SetValue during OnWrite, the generation has moved on: its value stays,
    // and changed is false. A characteristic without Read stores nothing, so it reports no change
    // either.
    const bool changed = (Perms & Read) != 0 && store(taken, before);
    return stored{std::move(taken), changed};
}

std::optional<Value> Characteristic::coerce(const hap::Value& written) const {
    switch (Format) {
        case ValueFormat::Bool:
            if (written.Truth()) return written;
            // Controllers may write a Bool as a number, but only 0 and 1 pass; 2 is refused.
            if (written == hap::Value(0) || written == hap::Value(0.0)) return false;
            if (written == hap::Value(1) || written == hap::Value(1.0)) return true;
            return {};
        case ValueFormat::Float: {
            // What is no number becomes NaN, which fails both comparisons in inRange and is
            // refused.
            const double number =
                written.Whole() ? static_cast<double>(*written.Whole()) : written.RealOr(NAN);
            return inRange(number) ? std::optional<hap::Value>(number) : std::nullopt;
        }
        case ValueFormat::String:
        case ValueFormat::Tlv8:
        case ValueFormat::Data: {
            // Counts characters, not bytes, and refuses a text that is too long instead of cutting
            // it.
            if (!written.Text() || CountCharacters(*written.Text()) > maxCharacters()) return {};
            return written;
        }
        default: return coerceWhole(written);
    }
}

// Without a MaxLen, only a String has a default limit; Tlv8 and Data have none here.
size_t Characteristic::maxCharacters() const {
    if (MaxLen > 0) return MaxLen;
    return Format == ValueFormat::String ? maxTextCharacters : std::numeric_limits<size_t>::max();
}

// Takes true as 1 and 22.0 as 22, but refuses 22.5. The number must then lie in the range and, if
// there are ValidValues, be one of them. Step isn't checked.
std::optional<Value> Characteristic::coerceWhole(const hap::Value& written) const {
    int64_t whole = 0;
    if (written.Truth()) {
        whole = *written.Truth() ? 1 : 0;
    } else if (written.Whole()) {
        whole = *written.Whole();
    } else {
        // 2^63 and more fit no stored value, nor do fractions and NaN.
        const double number = written.RealOr(NAN);
        // The comparison is negated so that NaN, for which it is false, is refused too. It must
        // come before the cast, which is undefined for a number that doesn't fit.
        if (!(std::fabs(number) < 0x1p63) || std::trunc(number) != number) return {};
        whole = static_cast<int64_t>(number);
    }
    if (!inRange(static_cast<double>(whole))) return {};
    const bool valid = ValidValues.empty() || std::ranges::count(ValidValues, whole) > 0;
    return valid ? std::optional<hap::Value>(whole) : std::nullopt;
}

// Min and Max each replace the format's own bound on their side. A Uint8 with a Min of 10 and no
// Max takes 10 to 255.
bool Characteristic::inRange(double number) const {
    double lower = 0;
    double upper = HUGE_VAL;
    switch (Format) {
        case ValueFormat::Int: lower = -0x1p31, upper = 0x1p31 - 1; break;
        case ValueFormat::Uint8: upper = 255; break;
        case ValueFormat::Uint16: upper = 65535; break;
        case ValueFormat::Uint32: upper = 4294967295.0; break;
        case ValueFormat::Float: lower = -HUGE_VAL; break;
        default: break;
    }
    return number >= Min.value_or(lower) && number <= Max.value_or(upper);
}

namespace {

template <class T>
T firstOf(const std::vector<T>& list, TypeCode type) {
    const auto found = std::ranges::find(list, type, [](const T& one) { return one->Type; });
    return found == list.end() ? nullptr : *found;
}

}  // namespace

CharacteristicPtr Service::Char(TypeCode type) const { return firstOf(Chars, type); }

ServicePtr Accessory::Service(TypeCode type) const { return firstOf(Services, type); }

// Two passes, so that a new ID can't collide with one further down: 1, 0, 9, 0 becomes 1, 10, 9,
// 11. IDs that are set stay, and a second call changes nothing.
void Accessory::Number() {
    const auto forEachID = [&](auto visit) {
        for (const auto& service : Services) {
            visit(service->IID);
            for (const auto& characteristic : service->Chars) visit(characteristic->IID);
        }
    };
    uint64_t last = 0;
    forEachID([&](uint64_t iid) { last = std::max(last, iid); });
    forEachID([&](uint64_t& iid) {
        if (iid == 0) iid = ++last;
    });
}

void Accessory::Await() {
    const MutexLock lock(changing);
    missed = 0;
    become(hap::Presence::Unheard);
}

bool Accessory::Answered() {
    const MutexLock lock(changing);
    missed = 0;
    return become(hap::Presence::There);
}

bool Accessory::Missed() {
    const MutexLock lock(changing);
    // The first two misses leave the presence alone; the third makes it Away. Later ones return
    // false, as nothing changes any more.
    return ++missed >= MissedUntilAway && become(hap::Presence::Away);
}

bool Accessory::Disconnected() {
    const MutexLock lock(changing);
    // Shares its count with Missed: after two missed answers, one disconnection is enough for
    // Away.
    return become(++missed < MissedUntilAway ? hap::Presence::Unheard : hap::Presence::Away);
}

bool Accessory::Lost() {
    const MutexLock lock(changing);
    // Fills the count, so that a Disconnected after this keeps the accessory Away instead of
    // bringing it back to Unheard.
    missed = MissedUntilAway;
    return become(hap::Presence::Away);
}

bool Accessory::become(hap::Presence now) {
    // The new presence is visible before the characteristics follow, so Reachable can already
    // refuse writes while their faults are being updated.
    if (presence.exchange(now) == now) return false;
    for (const auto& service : Services) {
        if (service->Type == service::AccessoryInformation) continue;  // it always answers
        for (const auto& characteristic : service->Chars) characteristic->setPresence(now);
    }
    watchers.tell();
    return true;
}

// One change of presence can call the same watcher several times, once for the accessory and once
// for each fault whose shown value changes.
void Accessory::Watch(const std::weak_ptr<Watcher>& watcher) {
    watchers.add(watcher);
    for (const auto& service : Services) {
        for (const auto& characteristic : service->Chars) characteristic->Watch(watcher);
    }
}

Result<Value> WriteAsController(const Accessory& accessory, Characteristic& characteristic,
                                const Value& value, const Session& writer) {
    TRY(const auto checked, characteristic.checkWrite(value, accessory.Reachable()));
    TRY(const auto done, characteristic.write(checked, writer));
    // The event goes out after the store and carries no value, so subscribers get what the
    // characteristic has when it is sent.
    if (done.changed) characteristic.sendEvent();
    return done.value;
}

bool Press(const Service& service, int event) {
    const auto button = service.Char(characteristic::SwitchEvent);
    // Only tests the press: coerce refuses one outside the button's range or ValidValues, such as
    // a long press on a button that allows just 0.
    if (!button || !button->coerce(event)) return false;
    button->Send(event);
    return true;
}

}  // namespace tarnwel::hap
