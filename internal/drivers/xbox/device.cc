/*
 * Turns reads and writes of Home's Active characteristic into packets to one console, and keeps
 * what was last learned. read goes through ask, which sends a question only when the last result
 * has expired; Run takes the same path in the background until a first answer. write sends the
 * power-on packet, then notes that the console is on and starting. The mutex guards this shared
 * knowledge.
 */
#include "internal/drivers/xbox/device.h"

#include <utility>

#include "base/wait.h"
#include "internal/driver/kit/television.h"
#include "internal/drivers/xbox/client.h"

namespace tarnwel::xbox {
namespace {

using namespace std::chrono_literals;
namespace tv = driver::tv;

constexpr Duration discoveryTimeout = 1s;
constexpr Duration powerOnTimeout = 3s;
constexpr int powerOnRepeats = 4;  // a sleeping console may miss the first packets
constexpr Duration powerOnPause = 500ms;
constexpr Duration stateLifetime = 5s;
constexpr Duration startTime = 30s;
constexpr Duration askPeriod = 30s;

constexpr hap::NumberMaker sleepDiscoveryMode{.Type = hap::characteristic::SleepDiscoveryMode,
                                              .Range = {.Max = 1},
                                              .Initial = tv::AlwaysDiscoverable};

}  // namespace

Device::Device(Context life, Account saved, driver::Report report)
    : life(std::move(life)), account(std::move(saved)), report(std::move(report)) {}

Result<hap::AccessoryPtr> Device::Build(hap::IDSource& ids) {
    const auto active = tv::OnWrite(hap::Active(), [this](int64_t value) { return write(value); });
    active->OnRead = [this] { return read(); };

    const auto name = account.NameInHome();
    hap::Builder builder(
        ids, "xbox:" + account.ID,
        {.Name = name, .Manufacturer = "Microsoft", .Model = "Xbox", .Serial = account.ID});
    builder.AddPrimary("tv", hap::service::Television,
                       {active, tv::ActiveIdentifier(1), hap::ConfiguredName(name),
                        sleepDiscoveryMode(), hap::Name(name)});
    return builder.Build();
}

Result<hap::Value> Device::read() {
    MutexLock lock(mutex);
    const auto isOn = ask();
    lock.Unlock();
    if (!isOn) report(isOn.error());
    TRY(isOn);
    return hap::Value(*isOn ? 1 : 0);
}

Result<bool> Device::ask() {
    const auto now = life.Time().Now().Mono;
    if (now < knownUntil) return on;

    const auto answer = Discover(Scope(life, discoveryTimeout), account.Address);
    if (answer) {
        answered = true;
        report({});
    } else if (!Is(answer.error(), ErrNoAnswer) && now >= startsUntil) {
        return answer.error();
    }
    // Silence 8 s after the power-on still gives true, because the start lasts 30 s; at 31 s it
    // gives false.
    remember(answer || now < startsUntil);  // a console that is off doesn't answer
    return on;
}

Result<void> Device::write(int64_t active) {
    // Turning it off would need a signed-in session.
    if (active != 1) return hap::Fail(hap::Status::ReadOnly);
    // Sent before the lock is taken, so that a question in progress, which may last 1 s, doesn't
    // delay it. If it fails, no start is noted.
    TRY(PowerOn(Scope(life, powerOnTimeout), account.Address, account.ID));
    const MutexLock lock(mutex);
    startsUntil = life.Time().Now().Mono + startTime;
    remember(true);
    repeats.Start("xbox power on", [this] {
        // Up to four more packets, 0.5 to 2 s after the first; the loop ends early with `life`.
        for (int i = 0; i < powerOnRepeats && Sleep(life, powerOnPause); i++) {
            (void)PowerOn(Scope(life, powerOnTimeout), account.Address, account.ID);
        }
    });
    return {};
}

void Device::Run(const Context& context) {
    const auto hasAnswered = [this] {
        const MutexLock lock(mutex);
        (void)ask();  // a failure shows when Home reads
        return answered;
    };
    while (!hasAnswered() && Sleep(context, askPeriod)) {
    }
}

void Device::remember(bool isOn) {
    on = isOn;
    // Reads the clock again, because a question takes time: the 5 s count from its end and not
    // from its beginning.
    knownUntil = life.Time().Now().Mono + stateLifetime;
}

}  // namespace tarnwel::xbox
