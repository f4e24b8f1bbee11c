#include "internal/drivers/flo/device.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::flo {
namespace {

using namespace std::chrono_literals;

constexpr auto pollPeriod = 60s;
constexpr auto valveTimeout = 30s;
constexpr auto untilFirstCheck = 10s;
constexpr auto untilSecondCheck = 30s;
constexpr int genericValve = 0;
constexpr int notChargeable = 2;

std::string_view checkedMode(std::string_view text, const Logf& logf) {
    const auto mode = ValveMode(text);
    if (!mode) logf("{}; using read-only", mode.error());
    return mode.value_or(valve::ReadOnly);
}

// Home wants three numbers at the beginning: "4.1.2-beta" is fine.
std::string firmware(const std::string& text) {
    const auto parts = Split(text, '.');
    const bool fits = parts.size() >= 3 && ParseNumber<uint64_t>(parts[0]) &&
                      ParseNumber<uint64_t>(parts[1]) &&
                      ParseNumber<uint64_t>(parts[2].substr(0, 1));
    return fits ? text : "1.0.0";
}

int bit(bool set) { return set ? 1 : 0; }
const char* verb(bool open) { return open ? "open" : "close"; }

}  // namespace

Device::Device(const driver::Env& env, Client& client, SavedDevice device, std::string_view mode)
    : client(client),
      device(std::move(device)),
      logf(env.Logf),
      mode(checkedMode(mode, logf)),
      active(env.Ctx.Time(), hap::Active()),
      pings(env.Ctx.Time(), "flo: presence ping", logf),
      poller(env.Ctx.Time(), pollPeriod),
      firstCheck(env.Ctx.Time(), [this] { poller.Wake(); }),
      secondCheck(env.Ctx.Time(), [this] { poller.Wake(); }),
      wishes(
          active, env.Ctx, "flo valve", valveTimeout,
          [this](const Context& context, const hap::Value& state) {
              return relay(context, state.WholeOr() == 1);
          },
          [this](const hap::Value& state, const Error& why) {
              logf("flo {}: {} the valve: {}", this->device.ID, verb(state.WholeOr() == 1), why);
          }) {}

Result<hap::AccessoryPtr> Device::Build(hap::IDSource& ids) {
    const bool shutoff = device.Kind() == Kind::Shutoff;
    const std::string product = shutoff ? "Smart Water Shutoff" : "Smart Water Detector";
    const auto name = device.Name.empty() ? product : device.Name;
    hap::Builder builder(ids, "flo:" + device.ID,
                         {.Name = name,
                          .Manufacturer = "Moen",
                          .Model = device.Model.empty() ? product : device.Model,
                          .Serial = device.Serial.empty() ? device.ID : device.Serial,
                          .Firmware = firmware(device.Firmware)});
    if (shutoff) {
        addShutoff(builder, name);
    } else {
        addDetector(builder, name);
    }
    return builder.Build();
}

void Device::addShutoff(hap::Builder& builder, const std::string& name) {
    if (mode == valve::ReadOnly) {
        active.Char->Perms = hap::ReadNotify;
    } else {
        active.Char->OnWrite = [this](const hap::Value& value) {
            return setValve(value.WholeOr() == 1);
        };
    }
    builder.AddPrimary(
        "valve", hap::service::Valve,
        {hap::Name(name), active.Char, inUse, hap::ValveType(genericValve), valveFault});
    builder.Add("alert", hap::service::LeakSensor, {hap::Name(name + " Alert"), leak, leakFault});
    if (device.Temperature) {
        builder.Add("temperature", hap::service::TemperatureSensor,
                    {hap::Name(name + " Water"), temperature, temperatureFault});
    }
}

void Device::addDetector(hap::Builder& builder, const std::string& name) {
    const auto charging = hap::ChargingState();
    charging->Update(notChargeable);
    batteryLevel->ComesLate = lowBattery->ComesLate = true;  // not every answer has them
    builder.AddPrimary("leak", hap::service::LeakSensor, {hap::Name(name), leak, leakFault});
    builder.Add("temperature", hap::service::TemperatureSensor,
                {hap::Name(name + " Temperature"), temperature, temperatureFault});
    builder.Add("humidity", hap::service::HumiditySensor,
                {hap::Name(name + " Humidity"), humidity, humidityFault});
    builder.Add("battery", hap::service::Battery, {batteryLevel, charging, lowBattery});
}

void Device::Run(const Context& context, const driver::Report& report) {
    poller.Run(context, report, [this](const Context& life) { return poll(life); });
}

Result<void> Device::poll(const Context& context) {
    active.Ask();
    const auto pinged = client.Ping(context);
    const auto info = client.Device(context, device.ID);
    if (context.Ended()) return context.Cause();

    if (!info) return info.error();
    if (!pinged) pings.Failed(pinged.error());
    if (!info->Connected) return Error("flo: the device is offline", health::ErrLost);
    show(*info);
    return {};
}

// A reading that the answer lacks stays as it was.
void Device::show(const Info& info) {
    if (!info.ValveTarget.empty() || !info.ValveLastKnown.empty()) {
        active.Answer(bit(info.TargetOpen()));
        inUse->SetValue(bit(info.Open()));
    }
    const auto leaks = device.Kind() == Kind::Shutoff ? info.Alert() : info.Water;
    if (leaks) leak->SetValue(bit(*leaks));
    if (const auto celsius = info.Celsius()) temperature->SetValue(*celsius);
    if (info.Humidity) humidity->SetValue(std::clamp(*info.Humidity, 0.0, 100.0));
    if (info.BatteryLevel) {
        batteryLevel->SetValue(static_cast<int>(std::clamp(*info.BatteryLevel, 0.0, 100.0)));
        lowBattery->SetValue(bit(info.LowBattery()));
    }
    temperatureFault->SetValue(bit(!info.Celsius()));
    humidityFault->SetValue(bit(!info.Humidity));
}

Result<void> Device::setValve(bool open) {
    if (open && mode == valve::CloseOnly) {
        logf("flo {}: Home asked to open the valve; close-only, so not sent", device.ID);
        return hap::Fail(hap::Status::ReadOnly);
    }
    logf("flo {}: Home asked to {} the valve", device.ID, verb(open));
    wishes.Set(bit(open));
    return {};
}

// The cloud's answer is no report: for a while it may still give the valve's old state.
Result<void> Device::relay(const Context& context, bool open) {
    auto sent = client.SetValve(context, device.ID, open);
    if (!sent && Is(sent.error(), http::ErrNotSent)) return sent;
    secondCheck.Set(untilSecondCheck);
    firstCheck.Set(untilFirstCheck);  // last, since a test that sees it may move the clock
    if (sent || Answered(sent.error())) return sent;
    return Error(sent.error().Text(), driver::ErrUnanswered);
}

}  // namespace tarnwel::flo
