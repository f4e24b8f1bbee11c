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
constexpr int missesUntilDown = 3;
constexpr int genericValve = 0;
constexpr int notChargeable = 2;

std::string_view checkedMode(std::string_view text, const Logf& logf) {
    const auto mode = ValveMode(text);
    if (!mode) logf(Format("{}; using read-only", mode.error()));
    return mode.value_or(valve::ReadOnly);
}

// Home wants it to begin with three numbers: "4.1.2-beta" will do.
std::string firmware(const std::string& text) {
    const auto parts = Split(text, '.');
    uint64_t number = 0;
    const bool fits = parts.size() >= 3 && ParseNumber(parts[0], number) &&
                      ParseNumber(parts[1], number) && ParseNumber(parts[2].substr(0, 1), number);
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
      poller(env.Ctx.Time(), pollPeriod),
      firstCheck(env.Ctx.Time(), [this] { poller.Wake(); }),
      secondCheck(env.Ctx.Time(), [this] { poller.Wake(); }),
      restore(env.Ctx.Time(), [this] { update(); }),
      wish(env.Ctx.Time(), "flo valve", valveTimeout,
           [this](const Context& context, const command& sent) { relay(context, sent); }) {}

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
        active->Perms = hap::ReadNotify;
    } else {
        active->OnWrite = [this](const hap::Value& value) {
            return setValve(value.WholeOr() == 1);
        };
    }
    builder.AddPrimary("valve", hap::service::Valve,
                       {hap::Name(name), active, inUse, hap::ValveType(genericValve), valveFault});
    builder.Add("alert", hap::service::LeakSensor, {hap::Name(name + " Alert"), leak, leakFault});
    if (device.Temperature) {
        builder.Add("temperature", hap::service::TemperatureSensor,
                    {hap::Name(name + " Water"), temperature, temperatureFault});
    }
}

void Device::addDetector(hap::Builder& builder, const std::string& name) {
    const auto charging = hap::ChargingState();
    charging->Update(notChargeable);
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
    uint64_t doneBefore = 0;
    {
        const MutexLock lock(mutex);
        doneBefore = done;
    }
    const auto pinged = client.Ping(context);
    const auto info = client.Device(context, device.ID);
    if (context.Ended()) return context.Cause();
    if (!pinged) logf(Format("flo: presence ping: {}", pinged.error()));

    int before = 0;
    {
        const MutexLock lock(mutex);
        before = std::exchange(missed, info ? 0 : std::min(missed + 1, missesUntilDown));
        // What a command may have overtaken would show the valve as it was. Polls follow each command.
        if (info && given == doneBefore) latest = *info;
    }
    if (info && before == missesUntilDown) logf(Format("flo {}: answering again", device.ID));
    if (!info && before == missesUntilDown - 1) logf(Format("flo {}: {}", device.ID, info.error()));
    update();
    if (!info) return info.error();
    return {};
}

Result<void> Device::setValve(bool open) {
    {
        const MutexLock lock(mutex);
        if (missed == missesUntilDown) return hap::Fail(hap::Status::Unreachable);
    }
    if (open && mode == valve::CloseOnly) {
        logf(Format("flo {}: Home asked to open the valve; close-only, so not sent", device.ID));
        restore.Soon();
        return hap::Fail(hap::Status::ReadOnly);
    }
    logf(Format("flo {}: Home asked to {} the valve", device.ID, verb(open)));
    const MutexLock lock(mutex);
    wish.Set({open, ++given});
    return {};
}

void Device::relay(const Context& context, const command& sent) {
    const auto info = client.SetValve(context, device.ID, sent.open);
    if (!info) logf(Format("flo {}: {} the valve: {}", device.ID, verb(sent.open), info.error()));
    {
        const MutexLock lock(mutex);
        done = sent.number;
        if (info && *info) latest = *info;
    }
    update();
    firstCheck.Set(untilFirstCheck);
    secondCheck.Set(untilSecondCheck);
}

void Device::update() {
    const MutexLock inTurn(showing);
    std::optional<Info> info;
    bool fault = false;
    {
        const MutexLock lock(mutex);
        info = latest;
        fault = info ? missed == missesUntilDown || !info->Connected : missed > 0;
    }
    valveFault->SetValue(bit(fault));
    leakFault->SetValue(bit(fault));
    temperatureFault->SetValue(bit(fault || (info && !info->Celsius())));
    humidityFault->SetValue(bit(fault || (info && !info->Humidity)));
    if (info) show(*info);
}

void Device::show(const Info& info) {
    active->SetValue(bit(info.TargetOpen()));
    inUse->SetValue(bit(info.Open()));
    leak->SetValue(bit(device.Kind() == Kind::Shutoff ? info.Alert() : info.Water));
    if (const auto celsius = info.Celsius()) temperature->SetValue(*celsius);
    if (info.Humidity) humidity->SetValue(std::clamp(*info.Humidity, 0.0, 100.0));
    if (info.BatteryLevel) {
        batteryLevel->SetValue(static_cast<int>(std::clamp(*info.BatteryLevel, 0.0, 100.0)));
        lowBattery->SetValue(bit(info.LowBattery()));
    }
}

}  // namespace tarnwel::flo
