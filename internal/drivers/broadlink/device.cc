#include "internal/drivers/broadlink/device.h"

#include "base/text.h"

namespace tarnwel::broadlink {
namespace {

using namespace std::chrono_literals;

constexpr auto pollPeriod = 60s;
constexpr auto buttonOnTime = 1s;
constexpr size_t maxJobs = 16;
constexpr int missesUntilDown = 3;

}  // namespace

Device::Device(Client client, const Config& config, hap::IDSource& ids, Logf logf)
    : mac(LowerCase(config.MAC)),
      type(config.Type),
      logf(std::move(logf)),
      jobs(maxJobs),
      client(std::move(client)) {
    const auto logFailure = [this](const Result<void>& added) {
        if (!added) log(added.error().Text());
    };
    for (const auto& code : config.Codes) logFailure(addSwitch(code, ids));
    if (config.Sensors) logFailure(addSensors(config.NameOr("Broadlink"), ids));
}

Result<void> Device::addSwitch(const Code& code, hap::IDSource& ids) {
    const auto on = ParseCode(code.On);
    if (!on) return Wrap("code " + Quote(code.Name), on.error());

    const auto state = hap::On();
    if (code.Off.empty()) {
        state->OnWrite = [this, press = job{code.Name, *on, state.get()}](const hap::Value& to) {
            return to.TruthOr() ? enqueue(press) : Result<void>();
        };
    } else {
        const auto off = ParseCode(code.Off);
        if (!off) return Wrap("code " + Quote(code.Name) + " off", off.error());
        state->OnWrite = [this, turnOn = job{code.Name, *on},
                          turnOff = job{code.Name + " off", *off}](const hap::Value& to) {
            return enqueue(to.TruthOr() ? turnOn : turnOff);
        };
    }

    hap::Builder builder(ids, Format("broadlink:{}:code:{}", mac, code.Name), info(code.Name));
    builder.AddPrimary("switch", hap::service::Switch, {hap::Name(code.Name), state});
    TRY(auto accessory, builder.Build());
    accessories.push_back(std::move(accessory));
    return {};
}

Result<void> Device::addSensors(const std::string& name, hap::IDSource& ids) {
    hap::Builder builder(ids, "broadlink:" + mac, info(name));
    temperature = hap::CurrentTemperature();
    builder.AddPrimary(
        "temperature", hap::service::TemperatureSensor,
        {hap::Name(name + " Temperature"), temperature, faults.emplace_back(hap::StatusFault())});
    if (IsRM4(type)) {
        humidity = hap::CurrentHumidity();
        builder.Add(
            "humidity", hap::service::HumiditySensor,
            {hap::Name(name + " Humidity"), humidity, faults.emplace_back(hap::StatusFault())});
    }
    TRY(auto accessory, builder.Build());
    accessories.push_back(std::move(accessory));
    return {};
}

hap::Info Device::info(const std::string& name) const {
    return {.Name = name,
            .Manufacturer = "Broadlink",
            .Model = Format("RM {:04x}", type),
            .Serial = mac,
            .Firmware = "1.0.0"};
}

Result<void> Device::enqueue(const job& wanted) {
    if (!jobs.Offer(wanted)) return Error("broadlink: too many codes waiting to be sent");
    return {};
}

void Device::Run(const Context& context, const driver::Report& report) {
    while (!context.Ended()) {
        const Scope untilNextPoll(context, pollPeriod);
        Poll(context, report);
        while (const auto wanted = jobs.Pop(untilNextPoll)) send(context, *wanted);
    }
}

void Device::send(const Context& context, const job& wanted) {
    const auto sent = client.SendCode(context, wanted.code);
    if (!sent) log(Format("send {}: {}", Quote(wanted.name), sent.error()));
    if (wanted.button == nullptr) return;

    if (sent) (void)Sleep(context, buttonOnTime);  // off also when the wait is cut short
    wanted.button->SetValue(false);
}

void Device::Poll(const Context& context, const driver::Report& report) {
    const auto outcome = read(context);
    if (context.Ended()) return;

    if (outcome) {
        if (std::exchange(missed, 0) >= missesUntilDown) log("answering again");
    } else if (++missed == missesUntilDown) {
        log(outcome.error().Text());
    }
    const bool down = missed >= missesUntilDown;
    for (const auto& accessory : accessories) accessory->SetReachable(!down);
    for (const auto& fault : faults) fault->SetValue(down ? 1 : 0);
    report(outcome);
}

Result<void> Device::read(const Context& context) {
    if (!temperature) return client.Auth(context);  // only to see that it answers

    TRY(const auto reading, client.Sensors(context));
    temperature->SetValue(reading.Celsius);
    if (reading.Humidity && *reading.Humidity <= 100) humidity->SetValue(*reading.Humidity);
    return {};
}

void Device::log(std::string_view line) const { logf(Format("broadlink {}: {}", mac, line)); }

}  // namespace tarnwel::broadlink
