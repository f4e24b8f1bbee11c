/*
 * Builds the HomeKit accessory for one device of a hub and keeps it in step with the device's
 * document. New looks up the item's kind in a table; the function found there adds the services
 * and collects a Binding for each characteristic that follows the document. Update then reads all
 * bindings from the latest document, while a write from Home passes through the binding's Hold, is
 * sent to the hub and, if the socket breaks, is tried again on the next one. Updates and the
 * change to disconnected share one mutex; a write waits for the hub without holding it.
 */
#include "internal/drivers/ring/hub_device.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/text.h"

namespace tarnwel::ring {
namespace {

// Limits a whole write, including the wait for a new socket and further tries, not each try.
constexpr Duration commandTimeout = std::chrono::seconds(10);

namespace service = hap::service;
using hap::CharacteristicPtr;
using hap::Value;
using Reading = decltype(Binding::Read);
using Sending = decltype(Binding::Send);

// One function for each kind of hub device: its services, their values, and the message for a
// write. Homes identify services and characteristics by their order here, so don't change it.

// An accessory under construction.
struct plan {
    hap::Builder& builder;
    const Item& item;
    Location& location;
    std::vector<Binding> bindings;

    // Hands the characteristic back so that a call can stand inside a service's list. Without
    // `send` the binding gets no Hold and no write handler.
    CharacteristicPtr Bind(CharacteristicPtr characteristic, Reading read, Sending send = {}) {
        bindings.push_back({characteristic, std::move(read), std::move(send)});
        return characteristic;
    }

    CharacteristicPtr Fault() {
        return Bind(hap::StatusFault(),
                    [](const LocDevice& device) { return device.Tamper == "tamper"; });
    }

    void Main(hap::TypeCode type, std::vector<CharacteristicPtr> characteristics) {
        characteristics.insert(characteristics.begin(), hap::Name(item.Name));
        builder.AddPrimary(item.Kind, type, std::move(characteristics));
    }

    // A write sets one field of the document to `to(value)`.
    Sending Sets(const char* field, json::Value (*to)(const Value&)) const {
        // The function outlives the plan, so it copies the ID and keeps the location itself by
        // reference. `field` is kept as a bare pointer and must therefore be a literal.
        return
            [&at = location, zid = item.ID, field, to](const Context& context, const Value& value) {
                return at.SetInfo(context, zid, json::Value::Object({{field, to(value)}}));
            };
    }

    // A write sends the command `one` for 1 and `zero` for 0.
    Sending Commands(const char* one, const char* zero) const {
        return
            [&at = location, zid = item.ID, one, zero](const Context& context, const Value& value) {
                return at.Command(context, zid, value.WholeOr() == 1 ? one : zero);
            };
    }
};

// The cast cuts off the fraction, so 89.9 becomes 89; a caller that wants rounding adds 0.5 first.
Value wholePercent(double percent) { return static_cast<int>(std::clamp(percent, 0.0, 100.0)); }

void addBattery(plan& p) {
    const auto level = [](const LocDevice& device) {
        return device.Battery ? wholePercent(*device.Battery) : Value();
    };
    const auto isLow = [](const LocDevice& device) {
        return device.BatteryStatus == "low" || device.BatteryStatus == "critical";
    };
    AddBattery(p.builder, p.Bind(hap::BatteryLevel(), level),
               p.Bind(hap::StatusLowBattery(), isLow));
}

// Sensors

void addSensor(plan& p, hap::TypeCode type, CharacteristicPtr characteristic, Reading read) {
    p.Main(type, {p.Bind(std::move(characteristic), std::move(read)), p.Fault()});
    addBattery(p);
}

void contact(plan& p) {
    // A pointer to a data member can serve as a Reading: std::function applies it to the document
    // and yields the field.
    addSensor(p, service::ContactSensor, hap::ContactState(), &LocDevice::Faulted);
}

void motion(plan& p) {
    addSensor(p, service::MotionSensor, hap::MotionDetected(), [](const LocDevice& device) {
        return device.Faulted || device.MotionStatus == "faulted";
    });
}

// HomeKit has no sensor for frost.
void freeze(plan& p) {
    addSensor(p, service::OccupancySensor, hap::OccupancyDetected(), &LocDevice::Faulted);
}

void flood(plan& p) {
    // The flood part's own state wins where the document has one: with that part dry, a device
    // marked as faulted still shows no leak.
    addSensor(p, service::LeakSensor, hap::LeakDetected(), [](const LocDevice& device) {
        return device.Flood ? device.Flood->Faulted : device.Faulted;
    });
    if (p.item.Type != "sensor.flood-freeze") return;
    const auto isFreezing = [](const LocDevice& device) { return device.Freeze.Faulted; };
    p.builder.Add("freeze", service::OccupancySensor,
                  {hap::Name(p.item.Name + " Freeze"), p.Bind(hap::OccupancyDetected(), isFreezing),
                   p.Fault()});
}

void temperature(plan& p) {
    addSensor(p, service::TemperatureSensor, hap::CurrentTemperature(),
              [](const LocDevice& device) { return device.Celsius ? *device.Celsius : Value(); });
}

void smoke(plan& p) {
    addSensor(p, service::SmokeSensor, hap::SmokeDetected(), &LocDevice::SmokeAlarm);
}

void carbonMonoxide(plan& p) {
    addSensor(p, service::CarbonMonoxideSensor, hap::CODetected(), &LocDevice::COAlarm);
}

void smokeAndCarbonMonoxide(plan& p) {
    p.Main(service::SmokeSensor, {p.Bind(hap::SmokeDetected(), &LocDevice::SmokeAlarm), p.Fault()});
    // Here the battery comes after the second service, while flood adds its freeze service after
    // the battery. Homes rely on either order, so the two can't be brought into line.
    p.builder.Add("co", service::CarbonMonoxideSensor,
                  {hap::Name(p.item.Name + " CO"), p.Bind(hap::CODetected(), &LocDevice::COAlarm),
                   p.Fault()});
    addBattery(p);
}

// The alarm, locks and valves

int armedState(const LocDevice& panel) {
    // A mode that is neither "all" nor "some", an empty one included, shows as disarmed.
    if (panel.Mode == "all") return security::Away;
    return panel.Mode == "some" ? security::Home : security::Disarmed;
}

void securityPanel(plan& p) {
    const auto current = p.Bind(hap::SecurityCurrentState(), [](const LocDevice& panel) {
        return panel.Triggered() ? security::Triggered : armedState(panel);
    });
    // The target ignores an alarm that has gone off: with the mode "all", the current state is
    // Triggered while the target stays Away.
    const auto target =
        p.Bind(hap::SecurityTargetState(), armedState,
               [&at = p.location](const Context& context, const Value& value) {
                   if (value.WholeOr() == security::Disarmed) return at.SetMode(context, "none");
                   // Any target besides Disarmed and Away goes out as "some", which armedState
                   // reads back as Home.
                   return at.SetMode(context, value.WholeOr() == security::Away ? "all" : "some");
               });
    p.Main(service::SecuritySystem, {current, target, p.Fault()});
}

int boltState(const LocDevice& device) {
    if (device.Locked == "locked") return bolt::Secured;
    if (device.Locked == "unlocked") return bolt::Unsecured;
    return device.Locked == "jammed" ? bolt::Jammed : bolt::Unknown;
}

void lock(plan& p) {
    // A jammed or unknown bolt says nothing about what was wanted, so the target keeps its last
    // value and just the current state shows the trouble.
    const auto target = [](const LocDevice& device) {
        const int state = boltState(device);
        return state == bolt::Secured || state == bolt::Unsecured ? state : Value();
    };
    p.Main(service::LockMechanism,
           {p.Bind(hap::LockCurrentState(), boltState),
            p.Bind(hap::LockTargetState(), target, p.Commands("lock.lock", "lock.unlock"))});
    addBattery(p);
}

void valve(plan& p) {
    constexpr int genericValve = 0;
    const auto isOpen = [](const LocDevice& device) { return device.ValveState == "open"; };
    p.Main(service::Valve, {p.Bind(hap::Active(), isOpen, p.Commands("valve.open", "valve.close")),
                            p.Bind(hap::InUse(), isOpen), hap::ValveType(genericValve), p.Fault()});
}

// Switches and lights

CharacteristicPtr power(plan& p) {
    return p.Bind(hap::On(), &LocDevice::On,
                  p.Sets("on", [](const Value& on) -> json::Value { return on.TruthOr(); }));
}

CharacteristicPtr brightness(plan& p) {
    const auto percent = [](const LocDevice& device) {
        // The 0.5 rounds to the nearest percent. Home's 29 is sent as 0.29, and 0.29 * 100 comes
        // out just below 29 in floating point; cut off, it would read back as 28, and `shows`
        // would take the write for not carried out. A level of 1 gives 100.5, which is clamped to
        // 100.
        return device.Level ? wholePercent(0.5 + *device.Level * 100) : Value();
    };
    return p.Bind(hap::Brightness(), percent, p.Sets("level", [](const Value& value) {
        return json::Value(static_cast<double>(value.WholeOr()) / 100);
    }));
}

void plainSwitch(plan& p) { p.Main(service::Switch, {power(p)}); }

void dimmer(plan& p) { p.Main(service::Lightbulb, {power(p), brightness(p)}); }

// A light of the lighting bridge. Turned off, it follows its own schedule and motion sensor again.
void beam(plan& p) {
    const auto send = [&at = p.location, zid = p.item.ID](const Context& context, const Value& on) {
        return at.Command(context, zid, "light-mode.set",
                          json::Value::Object({{"lightMode", on.TruthOr() ? "on" : "default"}}));
    };
    // For a plain beam, Main passes the null on as it is, so this relies on the builder leaving it
    // out.
    p.Main(service::Lightbulb, {p.Bind(hap::On(), &LocDevice::On, send),
                                p.item.Kind == "beam-dimmer" ? brightness(p) : nullptr});
    if (!p.item.Motion) return;
    const auto moved = [](const LocDevice& device) { return device.MotionStatus == "faulted"; };
    p.builder.Add("motion", service::MotionSensor,
                  {hap::Name(p.item.Name + " Motion"), p.Bind(hap::MotionDetected(), moved)});
}

// Thermostats

namespace climate {
constexpr int off = 0;
constexpr int heat = 1;
constexpr int cool = 2;
constexpr int fahrenheit = 1;
constexpr double minSetPoint = 10;
constexpr double maxSetPoint = 38;
constexpr double deadband = 0.1;
}  // namespace climate

// The hub lists a thermostat's sensor as a separate device.
std::optional<double> roomTemperature(const Location& location, const LocDevice& thermostat) {
    // A sensor without a reading is passed over. As the temperature lies in another device's
    // document, the thermostat can change while its own document stays the same.
    for (const auto& device : location.Devices()) {
        if (device->ParentZID == thermostat.ZID && device->DeviceType == "sensor.temperature" &&
            device->Celsius) {
            return device->Celsius;
        }
    }
    return std::nullopt;
}

Value climateMode(const LocDevice& device) {
    if (device.Mode == "heat" || device.Mode == "aux") return climate::heat;
    if (device.Mode == "cool") return climate::cool;
    // An unknown mode gives nothing, so Home keeps showing the last one.
    return device.Mode == "off" ? climate::off : Value();
}

// The hub doesn't say whether it is heating or cooling just now.
int climateActivity(const LocDevice& device, double room) {
    const double setPoint = device.SetPoint.value_or(0);
    // Zero stands for a missing value, as the caller passes 0 when there is no room temperature.
    // Otherwise the activity is a guess from the difference: set to cool at 24, a room at 24.5
    // shows as cooling and one at 23 as off.
    if (room == 0 || setPoint == 0) return climate::off;
    const auto mode = climateMode(device).WholeOr(climate::off);
    if (mode == climate::cool && room - setPoint >= climate::deadband) return climate::cool;
    if (mode == climate::heat && setPoint - room >= climate::deadband) return climate::heat;
    return climate::off;
}

// The nearest set point that both Home and the device allow.
double allowedSetPoint(const LocDevice& device, double wanted) {
    // A missing or zero maximum means that the device sets no upper limit. With limits of 4 and
    // 32, the range is 10 to 32, and a wanted 35 becomes 32. If the limits cross, the maximum
    // wins; std::clamp would be undefined there.
    const double ownMax = device.SetPointMax.value_or(0);
    const double min = std::max(device.SetPointMin.value_or(0), climate::minSetPoint);
    const double max = ownMax > 0 ? std::min(ownMax, climate::maxSetPoint) : climate::maxSetPoint;
    return std::min(std::max(wanted, min), max);
}

void thermostat(plan& p) {
    const auto activity = [&at = p.location](const LocDevice& device) {
        return climateActivity(device, roomTemperature(at, device).value_or(0));
    };
    const auto room = [&at = p.location](const LocDevice& device) {
        const auto celsius = roomTemperature(at, device);
        return celsius ? std::round(*celsius * 10) / 10 : Value();
    };
    const auto sendMode = p.Sets("mode", [](const Value& mode) -> json::Value {
        if (mode.WholeOr() == climate::off) return "off";
        return mode.WholeOr() == climate::heat ? "heat" : "cool";
    });
    const auto setPoint = [](const LocDevice& device) {
        return device.SetPoint ? allowedSetPoint(device, *device.SetPoint) : Value();
    };
    const auto sendSetPoint = [&at = p.location, zid = p.item.ID](
                                  const Context& context, const Value& value) -> Result<void> {
        const double wanted = value.RealOr();
        // Refuses a set point outside the range instead of sending another one than Home asked
        // for. A value within the range comes back from allowedSetPoint unchanged, so comparing
        // for equality is exact. Without a document there are no limits to check.
        if (const auto device = at.Device(zid);
            device && allowedSetPoint(*device, wanted) != wanted) {
            return hap::Fail(hap::Status::InvalidValue);
        }
        return at.SetInfo(context, zid, json::Value::Object({{"setPoint", wanted}}));
    };
    const auto units = hap::DisplayUnits({climate::fahrenheit});
    // The unit has no binding, so Update doesn't touch it and its single value is set here.
    units->Update(climate::fahrenheit);

    p.Main(service::Thermostat,
           {
               p.Bind(hap::CurrentHeatingCooling(), activity),
               p.Bind(hap::TargetHeatingCooling({climate::off, climate::heat, climate::cool}),
                      climateMode, sendMode),
               p.Bind(hap::CurrentTemperature(), room),
               p.Bind(hap::TargetTemperature(climate::minSetPoint, climate::maxSetPoint), setPoint,
                      sendSetPoint),
               units,
               p.Fault(),
           });
}

// Both beam kinds share a function, which looks at the item's kind again to decide on brightness.
constexpr std::pair<std::string_view, void (*)(plan&)> kinds[] = {
    {"contact", contact},
    {"motion", motion},
    {"freeze", freeze},
    {"flood", flood},
    {"temperature", temperature},
    {"smoke", smoke},
    {"co", carbonMonoxide},
    {"smoke-co", smokeAndCarbonMonoxide},
    {"security-panel", securityPanel},
    {"lock", lock},
    {"valve", valve},
    {"switch", plainSwitch},
    {"dimmer", dimmer},
    {"beam", beam},
    {"beam-dimmer", beam},
    {"thermostat", thermostat},
};

// Fails if no hub's device has this kind.
Result<std::vector<Binding>> addServices(hap::Builder& builder, const Item& item,
                                         Location& location) {
    for (const auto& [kind, add] : kinds) {
        if (kind != item.Kind) continue;
        plan p{builder, item, location, {}};
        add(p);
        // The move must be spelled out: a member of a local isn't moved on return by itself, and a
        // Binding can't be copied because of its unique_ptr.
        return std::move(p.bindings);
    }
    return Error("unknown kind " + Quote(item.Kind));
}

}  // namespace

Result<std::unique_ptr<HubDevice>> HubDevice::New(const Item& item, Location& location,
                                                  hap::IDSource& ids, const Context& life,
                                                  const Logf& logf) {
    auto builder = NewBuilder(ids, item);
    TRY(auto tied, addServices(builder, item, location));
    std::unique_ptr<HubDevice> device(new HubDevice(item, location, std::move(tied), life, logf));
    TRY(device->accessory, builder.Build());
    device->accessory->Await();
    return device;
}

HubDevice::HubDevice(Item item, Location& location, std::vector<Binding> tied, const Context& life,
                     Logf logf)
    : item(std::move(item)),
      location(location),
      life(life),
      logf(std::move(logf)),
      bindings(std::move(tied)) {
    for (auto& one : bindings) {
        if (!one.Send) continue;
        one.Held = std::make_unique<driver::Hold>(life.Time(), one.Char);
        // The handler keeps `this` and a reference into `bindings`, so from here on the vector
        // must not grow, shrink or be reordered.
        one.Char->OnWrite = [this, &one](const hap::Value& value) { return write(one, value); };
    }
}

void HubDevice::Update() {
    const MutexLock lock(updating);
    if (!location.Connected()) {
        accessory->Disconnected();
        return;
    }
    // The socket is open but this hub hasn't sent its list yet. The accessory stays as it is, and
    // Missed decides after a minute whether the device counts as gone.
    if (!location.Reported(item.ID)) return;
    // Not null, since a hub has reported the device and documents outlive the socket.
    const auto document = location.Device(item.ID);
    for (const auto& one : bindings) {
        const auto value = one.Read(*document);
        if (value.IsNothing()) continue;
        if (!one.Held) {
            one.Char->SetValue(value);
            continue;
        }
        one.Held->Report(value);
    }
    accessory->Answered();
}

bool HubDevice::Missed() {
    const MutexLock lock(updating);
    if (location.Reported(item.ID)) return false;
    accessory->Disconnected();
    return true;
}

Result<void> HubDevice::write(const Binding& to, const hap::Value& value) {
    // Fails at once, rather than letting Home wait out the timeout for a hub that isn't there.
    if (!location.Reported(item.ID)) return hap::Fail(hap::Status::Unreachable);
    // The number identifies this write, so that its outcome can be told from that of a later write
    // to the same characteristic.
    const auto written = to.Held->Write(value);
    if (const auto sent = carryOut(to, value, written); !sent) {
        to.Held->Fail(written);
        const auto& who = item.Kind == "security-panel" ? item.ID : item.Name;
        logf("ring {}: {}", who, sent.error());
        return hap::Fail(hap::Status::Unreachable);
    }
    to.Held->Sent(written);
    // Takes `updating`, so write must not be called with that mutex held.
    Update();  // the document may have had this value before
    return {};
}

// If the socket ends before the hub has answered, the command goes over the next one, unless the
// hub has carried it out or Home has written something newer.
Result<void> HubDevice::carryOut(const Binding& to, const hap::Value& value, uint64_t written) {
    // The time runs across all tries: if the socket breaks after 3 s and the hub reports again 5 s
    // later, the second try has 2 s left. The end of `life` ends the wait too.
    const Scope patience(life, commandTimeout, Error("no answer from the hub"));
    for (;;) {
        auto sent = to.Send(patience, value);
        // Only a lost connection leaves the outcome open; any other error is final.
        if (sent || !Is(sent.error(), ErrNotConnected)) return sent;
        // The document may date from before the break until the hub has listed the device again,
        // so `shows` can't be asked earlier.
        TRY(location.AwaitReport(patience, item.ID));
        if (shows(to, value)) return {};
        // Sending this value now would undo the newer write.
        if (!to.Held->IsLatest(written)) return Error("a newer write came before an answer");
    }
}

// Whether the device's document has this value.
bool HubDevice::shows(const Binding& binding, const hap::Value& value) const {
    const auto format = binding.Char->Format;
    const auto now = binding.Read(*location.Device(item.ID));
    // Both sides are brought to the characteristic's format first, as their types can differ: an
    // open valve reads as true, while Home writes 1. A reading of nothing proves nothing, so the
    // command is sent again.
    return !now.IsNothing() && hap::Normalize(format, now) == hap::Normalize(format, value);
}

}  // namespace tarnwel::ring
