/*
 * Presents one controller to Home and turns Home's writes into commands. A write is checked
 * against the controller's snapshot, recorded as a wish and answered at once; a background worker
 * then sends the waiting wishes in order. Until a wish is settled, update() shows the written
 * value instead of the polled one. Each change at the controller runs update() and asks for the
 * queue to be saved, and New() puts that saved queue back after a restart.
 */
#include "internal/drivers/rainbird/device.h"

#include <algorithm>

#include "base/text.h"
#include "homekit/hap/builder.h"
#include "homekit/hap/value.h"

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;

constexpr int maxSeconds = 255 * 60;
constexpr int defaultSeconds = 300;
constexpr int irrigationValve = 1;
// Covers all tries of one wish and the pauses between them, since send() gets one Scope for each
// wish.
constexpr auto commandTimeout = 30s;
constexpr auto pauseBetweenTries = 2s;
constexpr auto timeAtStop = 5s;
constexpr auto maxStanding = 120s;
constexpr auto queueLifetime = 12h;  // nobody expects water from an older wish
constexpr int64_t minutesLimit = 256;

hap::CharacteristicPtr seconds(hap::NumberMaker maker) {
    maker.Range.Max = maxSeconds;
    return maker();
}

// A written 0 becomes 1 and 20000 becomes 15300, so stored and sent durations stay within the
// range that Home is told.
int64_t usableSeconds(int64_t wanted) { return std::clamp<int64_t>(wanted, 1, maxSeconds); }

void show(const hap::CharacteristicPtr& flag, bool on) { flag->SetValue(on ? 1 : 0); }

}  // namespace

Result<std::unique_ptr<Device>> Device::New(const driver::Env& env, const Account& account,
                                            Controller& controller) {
    // The constructor is private, so std::make_unique couldn't call it.
    std::unique_ptr<Device> device(new Device(env, controller));
    const auto key = "rainbird:" + account.Serial;
    hap::Builder builder(env.IDs, key,
                         {.Name = account.Label(),
                          .Manufacturer = "Rain Bird",
                          .Model = Model{.ID = account.Model}.Name(),
                          .Serial = account.Serial,
                          .Firmware = "1.0.0"});  // the real version isn't saved
    const auto system =
        builder.AddPrimary("irrigation", hap::service::IrrigationSystem,
                           {hap::Name(account.Label()), device->active, device->programMode,
                            device->inUse, device->remaining, device->fault});
    for (const int zone : account.ShownZones()) {
        // addValve() assigns valves[zone], so a zone listed twice would replace characteristics
        // that an earlier service already uses.
        if (device->valves.contains(zone)) continue;
        system->Linked.push_back(device->addValve(builder, key, zone));
    }
    TRY(device->accessory, builder.Build());
    device->restoreQueue();
    // Set only after the queue is back: a save in between would write 0 for the zones that aren't
    // requeued yet.
    controller.On.Changed = [self = device.get()] {
        self->update();
        self->queueSaver.Save();
    };
    device->update();
    return device;
}

Device::Device(const driver::Env& env, Controller& controller)
    : controller(controller),
      ids(env.IDs),
      clock(env.Ctx.Time()),
      logf(env.Logf),
      active(hap::Active()),
      programMode(hap::ProgramMode()),
      inUse(hap::InUse()),
      remaining(seconds(hap::RemainingDuration)),
      fault(hap::StatusFault()),
      queueSaver(
          clock, "rainbird: the queue", [this] { return saveQueue(); }, logf),
      standingEnd(clock, [this] { update(); }),
      refusal(clock, [this] { update(); }),
      // Home already got a success for these writes, so they may finish when the program stops.
      sending(env.Ctx.Detached(), "rainbird valves",
              [this, life = env.Ctx](const Context& context) {
                  Scope limited(context);
                  // The worker's context is detached and wouldn't end with the program. From that
                  // moment all remaining wishes share one limit of 5 s, as each command's Scope
                  // lies within this one.
                  const EndHook atStop(life, [&] { limited.SetLimit(timeAtStop); });
                  while (const auto next = nextWish()) send(Scope(limited, commandTimeout), *next);
              }) {
    // Watering can only be switched on and off at the controller.
    active->OnWrite = [this](const hap::Value&) -> Result<void> {
        refusal.Set(std::chrono::milliseconds(100));
        return {};
    };
}

Device::~Device() {
    // The worker must finish first: its commands can still change the queue that is saved next.
    // Without an accessory, New() failed before restoreQueue(), and saving would wipe the stored
    // zones.
    sending.Settle();
    if (accessory) queueSaver.Save();  // a stop whose turn never came has changed it too
}

// The names of the settings are built from the key and the zone, so another format would lose the
// saved durations and queue.
hap::ServicePtr Device::addValve(hap::Builder& builder, const std::string& key, int zone) {
    auto& made = valves[zone] = {
        .active = hap::Active(),
        .inUse = hap::InUse(),
        .duration = seconds(hap::SetDuration),
        .remaining = seconds(hap::RemainingDuration),
        .fault = hap::StatusFault(),
        .queued = Format("{}:zone:{}:queued", key, zone),
    };
    made.active->OnWrite = [this, zone](const hap::Value& value, const hap::Session& writer) {
        const auto& duration = *valves.at(zone).duration;
        // A request can set both values and have this one handled first. Its new duration then
        // wins over the shown one: with 300 shown and 1200 in the request, the zone gets 1200.
        const auto seconds = writer.AlsoWrites(duration).value_or(duration.Value()).WholeOr();
        return write(zone, value.WholeOr() == 1, usableSeconds(seconds));
    };
    const auto setting = Format("{}:zone:{}:duration", key, zone);
    made.duration->Update(usableSeconds(ids.Setting(setting, defaultSeconds)));
    made.duration->OnWrite = [this, setting](const hap::Value& value) {
        // Only saved here: a zone that already waters keeps its time, because the duration is read
        // when a valve is switched on.
        return ids.SetSetting(setting, usableSeconds(value.WholeOr()));
    };
    return builder.Add(Format("zone:{}", zone), hap::service::Valve,
                       {hap::Name(Format("Zone {}", zone)), made.active, made.inUse,
                        hap::ValveType(irrigationValve), made.duration, made.remaining,
                        hap::IsConfigured(), hap::ServiceLabelIndex(zone), made.fault});
}

// A fault refuses both kinds of write, but watering that is off refuses only a start.
Result<void> Device::write(int zone, bool start, int64_t seconds) {
    const auto snapshot = controller.Snapshot();
    if (snapshot.Fault) return hap::Fail(hap::Status::Unreachable);
    if (start && snapshot.WateringOff()) {
        logf("rainbird: zone {} not started: watering is off at the controller", zone);
        return hap::Fail(hap::Status::Busy);
    }
    if (!start) {
        controller.Unqueue(zone);  // before another stop can make room for it
        // If the program is killed now, the zone must not water after all.
        if (!saveQueue()) queueSaver.Save();
    }
    // Locked only now: if Unqueue() reports a change on this thread, update() needs the same
    // mutex.
    const MutexLock lock(mutex);
    // The number lets send() tell its own entry in `standing` from that of a later write. The 120
    // s count from the write, not from the sending.
    const wish wanted{zone, start, seconds, ++writes, clock.Now().Mono + maxStanding};
    standing[zone] = wanted;
    // An unsent stop stays in front of a later start, which may have another duration.
    std::erase_if(unsent, [&](const wish& earlier) {
        // If a stop and a start wait for a zone, another start replaces only the start, and
        // another stop replaces both.
        return earlier.zone == zone && (earlier.start || !start);
    });
    unsent.push_back(wanted);
    sending.Set(Duration::zero());
    return {};
}

// Takes the wish out before it is sent, so whatever isReplaced() finds for that zone in `unsent`
// is newer.
std::optional<Device::wish> Device::nextWish() {
    const MutexLock lock(mutex);
    if (unsent.empty()) return {};
    const wish next = unsent.front();
    unsent.pop_front();
    return next;
}

void Device::send(const Context& context, const wish& wanted) {
    const auto pass = [&] {
        return wanted.start ? controller.Start(context, wanted.zone, wanted.seconds)
                            : controller.StopZone(context, wanted.zone);
    };
    // Newer modules refuse all requests for some seconds every five minutes.
    auto sent = pass();
    // isReplaced() is asked after the pause, so a write made during it ends the repeats.
    while (!sent && MayRepeat(sent.error()) && Sleep(context, pauseBetweenTries) &&
           !isReplaced(wanted)) {
        sent = pass();
    }
    if (!sent) logf("rainbird: zone {}: {}", wanted.zone, sent.error());
    // write() may have unqueued the zone before this start queued it, so it is taken out once
    // more.
    if (isReplaced(wanted)) controller.Unqueue(wanted.zone);  // it was stopped meanwhile
    {
        const MutexLock lock(mutex);
        const auto own = standing.find(wanted.zone);
        const bool isLast = own != standing.end() && own->second.number == wanted.number;
        if (isLast) own->second.isSent = true;
        // Only a successful start keeps its entry, until a poll shows it. After a failed start the
        // valve falls back to the polled state. If write 5 came while write 4 was being sent,
        // entry 5 stays untouched.
        if (isLast && !(sent && wanted.start)) standing.erase(own);
    }
    update();
}

bool Device::isReplaced(const wish& wanted) {
    const MutexLock lock(mutex);
    return std::ranges::count(unsent, wanted.zone, &wish::zone) > 0;
}

void Device::dropStanding(const Snapshot& snapshot) {
    const auto now = clock.Now().Mono;
    std::erase_if(standing, [&](const auto& entry) {
        const auto& [zone, wanted] = entry;
        const bool isSeen = zone == snapshot.State.ActiveZone || snapshot.WateringOff();
        // Entries found here with isSent are successful starts, as send() erases the others under
        // the same lock.
        return wanted.standsUntil <= now || (wanted.isSent && isSeen);
    });
    if (standing.empty()) return standingEnd.Stop();
    const auto next = std::ranges::min_element(
        standing, {}, [](const auto& entry) { return entry.second.standsUntil; });
    // Without a poll at the right moment, the timer ends the earliest entry. With entries until
    // 100 s and 130 s it is set to 100 s, and the update() it runs sets it to 130 s.
    standingEnd.SetAt(next->second.standsUntil);
}

// A queued zone's setting holds when Home asked for it, in seconds, and for how many minutes. So
// the queue outlives a restart.
Result<void> Device::saveQueue() {
    const MutexLock lock(saving);
    std::map<int, int64_t> queued;
    for (const auto& run : controller.Queued()) {
        // Asked for at second 1000 for 5 minutes gives 256005; dividing by 256 gives 1000 again,
        // with a remainder of 5.
        queued[run.Zone] = UnixSeconds(run.AskedAt) * minutesLimit + run.Minutes;
    }
    Result<void> saved;
    for (const auto& [zone, one] : valves) {
        // A zone that isn't queued gets 0 here, which clears its setting.
        const auto value = queued[zone];
        if (ids.Setting(one.queued, 0) == value) continue;
        if (auto outcome = ids.SetSetting(one.queued, value); !outcome) saved = outcome;
    }
    return saved;
}

void Device::restoreQueue() {
    std::vector<Zones::Run> saved;
    for (const auto& [zone, one] : valves) {
        const auto value = ids.Setting(one.queued, 0);
        const Zones::Run run{zone, static_cast<int>(value % minutesLimit),
                             FromUnix(value / minutesLimit)};
        const auto age = clock.Now().Wall - run.AskedAt;
        // A clock that was set back makes the age negative, so the distance counts in both
        // directions.
        if (value > 0 && std::chrono::abs(age) < queueLifetime) saved.push_back(run);
    }
    // `valves` is ordered by zone, but the zones must water in the order in which Home asked.
    std::ranges::stable_sort(saved, {}, &Zones::Run::AskedAt);
    for (const auto& run : saved) controller.Requeue(run);
}

void Device::update() {
    const MutexLock lock(mutex);
    const auto snapshot = controller.Snapshot();
    dropStanding(snapshot);
    if (!snapshot.Polled) return;  // nothing is known yet
    const auto& state = snapshot.State;
    const int left = std::min(state.Remaining, maxSeconds);
    const bool faulty = snapshot.WateringOff();

    show(active, state.IrrigationOn);
    show(programMode, state.IrrigationOn);
    show(inUse, state.ActiveZone != 0);
    remaining->SetValue(left);
    show(fault, faulty);
    for (const auto& [zone, one] : valves) {
        const bool watering = zone == state.ActiveZone;
        const auto written = standing.find(zone);
        // A zone that is ending is already off here while inUse stays on, and an awaited zone is
        // on before it waters.
        const bool isOn = (watering && !snapshot.Ending) || snapshot.Awaited.contains(zone);
        show(one.active, written == standing.end() ? isOn : written->second.start);
        show(one.inUse, watering);
        one.remaining->SetValue(watering ? left : 0);
        show(one.fault, faulty);
    }
}

}  // namespace tarnwel::rainbird
