/*
 * Presents a thing behind a broker as a Home accessory. The thing's type selects a row of a table,
 * which gives the service, the state characteristic and the function that reads payloads. Reports
 * flow from Message through that function into the characteristics, and writes from Home flow
 * through their handlers to the publisher. Messages and connection changes also decide whether the
 * accessory counts as present. Both use the accessory that New sets, so a device must come from
 * New.
 */
#include "internal/drivers/mqtt/device.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "base/text.h"

namespace tarnwel::mqtt {
namespace {

constexpr double minCelsius = -270;
constexpr double maxCelsius = 100;

// A payload as a characteristic's value; nothing if it is malformed.
using reading = std::optional<hap::Value>;

// The comparison is exact, so with the default payloads "TRUE" is malformed and leaves the state
// as it was.
reading readOnOff(const Thing& thing, std::string_view payload) {
    if (payload == thing.Payload(true)) return true;
    if (payload == thing.Payload(false)) return false;
    return std::nullopt;
}

// The result is always finite.
std::optional<double> number(std::string_view payload) {
    if (payload.starts_with('+')) payload.remove_prefix(1);
    return ParseReal(payload);
}

// Serves both humidity and brightness. Numbers out of range are kept but limited: "120" becomes
// 100 and "-3" becomes 0.
reading readPercent(const Thing&, std::string_view payload) {
    const auto percent = number(payload);
    if (!percent) return std::nullopt;
    return std::clamp(*percent, 0.0, 100.0);
}

// Unlike a percentage, a value out of range is dropped. Rounding to tenths comes after the check
// and can't leave the range, as both limits are whole: 21.46 becomes 21.5.
reading readTemperature(const Thing&, std::string_view payload) {
    const auto celsius = number(payload);
    if (!celsius || *celsius < minCelsius || *celsius > maxCelsius) return std::nullopt;
    return std::round(*celsius * 10) / 10;
}

// If the thing doesn't report a value, a sent command counts as done.
void onWrite(driver::Hold& value, bool isReported,
             const std::function<Result<void>(const hap::Value&)>& send) {
    // The handler keeps a reference to the Hold, so the Hold must stay at its address for as long
    // as the characteristic can be written.
    value.Char->OnWrite = [&value, isReported, send](const hap::Value& to) -> Result<void> {
        if (!isReported) return send(to);
        return value.Send(to, [&] { return send(to); });
    };
}

}  // namespace

// How one type of thing appears in Home.
struct Device::kind {
    std::string_view name;
    hap::TypeCode service;
    // A function, because the table is shared and each device needs a characteristic of its own.
    hap::CharacteristicPtr (*makeState)();
    reading (*read)(const Thing&, std::string_view payload);

    static const kind& named(std::string_view name);
};

// The name must be one of Types, since the search result is used unchecked.
const Device::kind& Device::kind::named(std::string_view name) {
    namespace service = hap::service;
    static constexpr std::array<kind, Types.size()> all = {{
        {"switch", service::Switch, [] { return hap::On(); }, readOnOff},
        {"outlet", service::Outlet, [] { return hap::On(); }, readOnOff},
        {"lightbulb", service::Lightbulb, [] { return hap::On(); }, readOnOff},
        {"contact", service::ContactSensor, [] { return hap::ContactState(); }, readOnOff},
        {"motion", service::MotionSensor, [] { return hap::MotionDetected(); }, readOnOff},
        {"temperature", service::TemperatureSensor, [] { return hap::CurrentTemperature(); },
         readTemperature},
        {"humidity", service::HumiditySensor, [] { return hap::CurrentHumidity(); }, readPercent},
    }};
    // A type that is added to Types without a row here, or in another order, fails to compile.
    static_assert(std::ranges::equal(all, Types, {}, &kind::name));
    return *std::ranges::find(all, name, &kind::name);
}

Result<std::unique_ptr<Device>> Device::New(Clock& clock, Publisher& publisher, const Thing& thing,
                                            const std::string& key, hap::IDSource& ids,
                                            const Logf& logf) {
    // Must come before the constructor, which looks up the type and relies on it being known.
    TRY(thing.Check());
    std::unique_ptr<Device> device(new Device(clock, publisher, thing, logf));

    const auto inUse = thing.Type == "outlet" ? hap::OutletInUse() : nullptr;
    if (inUse) inUse->Update(true);  // nothing reports whether it is in use

    // "lightbulb" gives "MQTT Lightbulb".
    const auto model = "MQTT " + UpperCase(thing.Type.substr(0, 1)) + thing.Type.substr(1);
    hap::Builder builder(ids, key,
                         {.Name = thing.Name,
                          .Manufacturer = "MQTT",
                          .Model = model,
                          .Serial = thing.ID,
                          .Firmware = "1.0.0"});
    // A null entry stands for a characteristic that this thing doesn't have.
    builder.AddPrimary(thing.Type, device->type.service,
                       {hap::Name(thing.Name), device->state.Char, inUse,
                        device->brightness ? device->brightness->Char : nullptr,
                        thing.Settable() ? nullptr : hap::StatusFault()});
    TRY(device->accessory, builder.Build());
    device->accessory->Await();
    return device;
}

// `described` is moved from at once, so the later initializers read the member `thing`. It must
// therefore be declared before `type`, `state` and `brightness`.
Device::Device(Clock& clock, Publisher& publisher, Thing described, Logf logf)
    : publisher(publisher),
      thing(std::move(described)),
      type(kind::named(thing.Type)),
      logf(std::move(logf)),
      state(clock, type.makeState(), driver::Hold::DevicePatience),
      brightness(thing.Dimmable() ? std::make_unique<driver::Hold>(clock, hap::Brightness(),
                                                                   driver::Hold::DevicePatience)
                                  : nullptr) {
    // Without a set topic there is nowhere to send a command, so Home may only read the state and
    // be notified.
    if (thing.Set.empty()) {
        state.Char->Perms = hap::ReadNotify;
    } else {
        onWrite(state, !thing.Get.empty(), [this](const hap::Value& on) {
            return publish(thing.Set, thing.Payload(on.TruthOr()));
        });
    }
    if (brightness) {
        auto& level = *brightness->Char;
        onWrite(*brightness, !thing.GetBrightness.empty(),
                [this](const hap::Value& to) { return setBrightness(to.WholeOr()); });
        // Wraps the handler that onWrite has just set: the capture copies it before the assignment
        // replaces it. For a request that writes off and then brightness 40, the current level is
        // returned and nothing is published. If the state still reads on, the brightness is sent.
        level.OnWrite = [this, &level, send = level.OnWrite](
                            const hap::Value& to,
                            const hap::Session& writer) -> Result<hap::Value> {
            // A brightness would turn on the lamp that the same request has just turned off.
            const bool staysOff = writer.AlsoWrites(*state.Char) == hap::Value(false) &&
                                  writer.Request.back().To == &level &&
                                  state.Char->Value() == hap::Value(false);
            return staysOff ? level.Value() : send(to);
        };
    }
}

void Device::Message(std::string_view topic, std::string_view payload) {
    const auto isOn = [&](const std::string& own) { return !own.empty() && Match(own, topic); };
    payload = Trim(payload);

    // One message may carry both values if the topics overlap. `brightness` can't be null here,
    // since a brightness get topic is enough to create it.
    if (const auto level = isOn(thing.GetBrightness) ? readPercent(thing, payload) : reading()) {
        brightness->Report(std::lround(level->RealOr()));
    }
    if (const auto value = isOn(thing.Get) ? type.read(thing, payload) : reading()) {
        state.Report(*value);
        // Only a readable state proves that the thing is there; a malformed payload or a
        // brightness alone doesn't.
        accessory->Answered();
    }
}

// With a set topic, the connection is enough to count as present, because a thing without a get
// topic never reports. Without one, the accessory waits for its first report.
void Device::SetConnected(bool connected) {
    if (!connected) {
        accessory->Disconnected();
    } else if (!thing.Set.empty()) {
        accessory->Answered();
    } else if (accessory->Presence() != hap::Presence::There) {  // a retained report may come first
        accessory->Await();
    }
}

Result<void> Device::setBrightness(int64_t level) {
    // A lightbulb may have only the get topic for brightness. Home still offers the control, but a
    // write fails here.
    if (thing.SetBrightness.empty()) {
        return Errorf("mqtt: {} has no brightness set topic", thing.Name);
    }
    return publish(thing.SetBrightness, std::to_string(level));
}

// The error is logged and also returned, so the write from Home fails too.
Result<void> Device::publish(const std::string& topic, std::string_view payload) {
    auto sent = publisher.Publish(topic, payload, thing.Retain);
    if (!sent) logf("mqtt: {}: {}", thing.Name, sent.error());
    return sent;
}

}  // namespace tarnwel::mqtt
