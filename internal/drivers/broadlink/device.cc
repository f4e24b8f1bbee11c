/*
 * Turns a saved blaster into accessories and carries out what Home asks of them. The constructor
 * makes a switch for each code that it can read and, if wanted, the sensors. A write to a switch
 * only puts a job in the queue; Run takes the jobs out one by one between polls, so the client
 * stays with one thread. Once a button's job has been taken out, its timer switches the button off
 * again, whether the code was sent or not.
 */
#include "internal/drivers/broadlink/device.h"

#include "base/text.h"

namespace tarnwel::broadlink {
namespace {

using namespace std::chrono_literals;

constexpr auto pollPeriod = 60s;
constexpr auto buttonOnTime = 1s;
constexpr size_t maxJobs = 200;  // a scene may use every code
constexpr auto maxWait = 30s;    // for a job; after that nobody expects it any more

}  // namespace

Device::Device(Clock& clock, Client client, const Config& config, hap::IDSource& ids, Logf logf)
    : clock(clock),
      mac(LowerCase(config.MAC)),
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
        state->Update(false);  // after a restart nobody holds the button
        // The timer sits behind its own pointer in releases, so it stays in place when the vector
        // grows and the job can hold its bare address.
        auto* const release =
            releases
                .emplace_back(std::make_unique<Timer>(clock, [state] { state->SetValue(false); }))
                .get();
        // The handler holds this, so the device must stay where it is while Home can write.
        // Writing off to a button sends nothing and succeeds.
        state->OnWrite = [this, press = job{code.Name, *on, release}](const hap::Value& to) {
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

    // The key is made of the MAC and the code's name: the codes may change under it, but a new
    // name gives a new key.
    hap::Builder builder(ids, Format("broadlink:{}:code:{}", mac, code.Name), info(code.Name));
    builder.AddPrimary("switch", hap::service::Switch, {hap::Name(code.Name), state});
    TRY(auto accessory, builder.Build());
    accessories.push_back(std::move(accessory));
    return {};
}

Result<void> Device::addSensors(const std::string& name, hap::IDSource& ids) {
    hap::Builder builder(ids, "broadlink:" + mac, info(name));
    temperature = hap::CurrentTemperature();
    builder.AddPrimary("temperature", hap::service::TemperatureSensor,
                       {hap::Name(name + " Temperature"), temperature, hap::StatusFault()});
    if (IsRM4(type)) {
        humidity = hap::CurrentHumidity();
        builder.Add("humidity", hap::service::HumiditySensor,
                    {hap::Name(name + " Humidity"), humidity, hap::StatusFault()});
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

Result<void> Device::enqueue(job wanted) {
    wanted.asked = clock.Now().Mono;
    if (!jobs.Offer(std::move(wanted)))
        return Error("broadlink: too many codes waiting to be sent");
    return {};
}

void Device::Run(const Context& context, const driver::Report& report) {
    while (!context.Ended()) {
        const Scope untilNextPoll(context, pollPeriod);
        // Polling first reports the state at once. The scope limits only the wait for jobs; send
        // gets the outer context, so the time of the next poll can't cut off a code.
        Poll(context, report);
        while (const auto wanted = jobs.Pop(untilNextPoll)) send(context, *wanted);
    }
}

void Device::send(const Context& context, const job& wanted) {
    // A job that waited 31 s is logged and not sent, but its button is still released, at once
    // instead of after 1 s.
    const bool isLate = clock.Now().Mono - wanted.asked > maxWait;
    const auto sent = isLate ? Error("too late") : client.SendCode(context, wanted.code);
    if (!sent) log(Format("send {}: {}", Quote(wanted.name), sent.error()));
    if (wanted.release != nullptr) wanted.release->Set(sent ? buttonOnTime : 0s);
}

void Device::Poll(const Context& context, const driver::Report& report) {
    const auto outcome = read(context);
    // A failure caused by the stop says nothing about the blaster.
    if (!context.Ended()) report(outcome);
}

Result<void> Device::read(const Context& context) {
    if (!temperature) return client.Auth(context);  // only checks that it answers

    TRY(const auto reading, client.Sensors(context));
    temperature->SetValue(reading.Celsius);
    // A humidity above 100 is left out and the last value stays. Only an RM4 gives one, and for an
    // RM4 addSensors has made the characteristic.
    if (reading.Humidity && *reading.Humidity <= 100) humidity->SetValue(*reading.Humidity);
    return {};
}

void Device::log(std::string_view line) const { logf("broadlink {}: {}", mac, line); }

}  // namespace tarnwel::broadlink
