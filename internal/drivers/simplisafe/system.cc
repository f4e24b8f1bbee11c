#include "internal/drivers/simplisafe/system.h"

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel::simplisafe {
namespace {

using namespace std::chrono_literals;

constexpr Duration periodWithSensors = 20s;
constexpr Duration periodWithout = 60s;
constexpr Duration settleTime = 1s;  // the cloud's answers to polls lag behind its events
constexpr Duration writeTimeout = 30s;
constexpr Duration pollAfterRefusal = 100ms;
constexpr Duration firstReread = 3s;
constexpr Duration secondReread = 15s;

// HomeKit's alarm states.
constexpr int stayArm = 0;
constexpr int awayArm = 1;
constexpr int disarmed = 3;
constexpr int triggered = 4;

// A missing value stays unchanged.
struct alarmChange {
    std::optional<int> current;
    std::optional<int> target;
};

alarmChange changeOfState(std::string_view state) {
    if (state == "OFF") return {disarmed, disarmed};
    if (state == "HOME") return {stayArm, stayArm};
    if (state == "AWAY") return {awayArm, awayArm};
    if (state == "HOME_COUNT") return {.target = stayArm};  // the exit delay
    if (state == "AWAY_COUNT") return {.target = awayArm};
    if (state == "ALARM") return {.current = triggered};
    return {};
}

namespace cid {
constexpr int cameraMotion = 1170;
constexpr int baseOffline = 1350;
constexpr int motion = 1409;
constexpr int doorbell = 1458;
constexpr int unlocked = 9700;
constexpr int locked = 9701;
constexpr int lockJammed = 9703;
}  // namespace cid

// The alarm state that an event announces. A state has several codes, one for each cause.
std::string_view stateAfter(int code) {
    const auto among = [&](std::initializer_list<int> codes) {
        return std::ranges::find(codes, code) != codes.end();
    };
    if (among({1400, 1406, 1407})) return "OFF";
    if (among({3441, 3491})) return "HOME";
    if (among({3401, 3407, 3481, 3487})) return "AWAY";
    if (among({9441})) return "HOME_COUNT";
    if (among({9401, 9407})) return "AWAY_COUNT";
    if (among({1110, 1120, 1132, 1134, 1154, 1159, 1162})) return "ALARM";
    return "";
}

std::optional<int> lockStateAfter(int code) {
    if (code == cid::unlocked) return lock::Unsecured;
    if (code == cid::locked) return lock::Secured;
    if (code == cid::lockJammed) return lock::Jammed;
    return std::nullopt;
}

// `tell` is Hold::Report or Hold::Answer.
void apply(const alarmChange& change, driver::Hold& current, driver::Hold& target,
           void (driver::Hold::*tell)(const hap::Value&)) {
    if (change.current) (current.*tell)(*change.current);
    if (change.target) (target.*tell)(*change.target);
}

std::string lockingText(const std::string& serial, bool locking) {
    return Format("{} {}", locking ? "lock" : "unlock", OneLine(serial));
}

std::string_view wordOf(int64_t target) {
    if (target == stayArm) return "home";
    if (target == awayArm) return "away";
    return target == disarmed ? "off" : "";
}

bool isShown(const SavedSensor& sensor) {
    return !sensor.Hidden && !sensor.Serial.empty() && !KindName(sensor.Type).empty();
}

bool needsPolls(const SavedSensor& sensor) { return isShown(sensor) && IsPolled(sensor.Type); }

}  // namespace

hap::Info InfoOf(std::string name, std::string_view model, std::string serial) {
    return {.Name = std::move(name),
            .Manufacturer = Maker,
            .Model = std::string(model),
            .Serial = std::move(serial),
            .Firmware = "1.0.0"};
}

System::System(const Context& context, Client& client, SavedSystem saved, Control control,
               Logf logf)
    : Cloud(client),
      Saved(std::move(saved)),
      life(context),
      control(control),
      logf(std::move(logf)),
      pollsSensors(std::ranges::any_of(Saved.Sensors, needsPolls)),
      poller(context.Time(), pollsSensors ? periodWithSensors : periodWithout, settleTime),
      alarm(
          target, life, "simplisafe alarm", writeTimeout,
          [this](const Context& context, const hap::Value& state) {
              return followUp(api::SetState(context, Cloud, Saved.SID, wordOf(state.WholeOr())));
          },
          [this](const hap::Value& state, const Error& why) {
              log(Format("setting {}: {}", wordOf(state.WholeOr()), why));
          }) {}

System::~System() { life.Cancel(); }

Result<std::vector<hap::AccessoryPtr>> System::Build(hap::IDSource& ids) {
    onWrite(*target.Char, [this](int64_t state) { return setAlarm(state); });
    hap::Builder builder(ids, Saved.Key(), InfoOf(Saved.Label(), AlarmModel, Saved.Serial));
    builder.AddPrimary("alarm", hap::service::SecuritySystem,
                       {hap::Name(Saved.Label()), current.Char, target.Char, hap::StatusFault()});
    TRY(auto base, builder.Build());
    base->Await();
    accessories.push_back(std::move(base));
    for (const auto& saved : Saved.Sensors) {
        if (!isShown(saved) || sensors.contains(saved.Serial)) continue;
        TRY(auto accessory, buildSensor(ids, saved));
        accessories.push_back(std::move(accessory));
    }
    return accessories;
}

Result<hap::AccessoryPtr> System::buildSensor(hap::IDSource& ids, const SavedSensor& saved) {
    hap::Builder builder(ids, Saved.Key(saved),
                         InfoOf(saved.Label(), KindName(saved.Type), saved.Serial));
    auto& sensor = sensors[saved.Serial];
    sensor = std::make_unique<Sensor>(builder, saved, life.Time());
    if (auto* const target = sensor->LockTarget()) {
        auto& bolt = bolts.emplace_back(newBolt(saved.Serial, *target));
        onWrite(*target->Char, [this, serial = saved.Serial, &wishes = *bolt](int64_t state) {
            return setLock(serial, wishes, state);
        });
    }
    TRY(const auto accessory, builder.Build());
    sensor->Join(accessory);
    return accessory;
}

std::unique_ptr<driver::HeldWish> System::newBolt(const std::string& serial, driver::Hold& target) {
    return std::make_unique<driver::HeldWish>(
        target, life, "simplisafe lock", writeTimeout,
        [this, serial](const Context& context, const hap::Value& state) {
            const bool locking = state.WholeOr() == lock::Secured;
            return followUp(api::SetLock(context, Cloud, Saved.SID, serial, locking));
        },
        [this, serial](const hap::Value& state, const Error& why) {
            log(Format("{}: {}", lockingText(serial, state.WholeOr() == lock::Secured), why));
        });
}

// Writes.

void System::onWrite(hap::Characteristic& written,
                     std::function<Result<void>(int64_t)> action) const {
    if (control == Control::ReadOnly) {
        written.Perms = hap::ReadNotify;
        return;
    }
    written.OnWrite = [action = std::move(action)](const hap::Value& value) {
        return action(value.WholeOr());
    };
}

Result<void> System::setAlarm(int64_t state) {
    const auto word = wordOf(state);
    if (word.empty()) return Fail(hap::Status::InvalidValue);

    TRY(admit(state == disarmed, "disarm"));
    log(Format("Home asked for {}", word));
    alarm.Set(state);
    return {};
}

Result<void> System::setLock(const std::string& serial, driver::HeldWish& bolt, int64_t state) {
    const bool locking = state == lock::Secured;
    const auto what = lockingText(serial, locking);
    TRY(admit(!locking, what));
    log("Home asked to " + what);
    bolt.Set(state);
    return {};
}

Result<void> System::admit(bool lowersGuard, const std::string& what) {
    const bool wasHeard = !AlarmState().empty();
    if (!wasHeard || Limited()) return Fail(hap::Status::Unreachable);
    if (!lowersGuard || control != Control::ArmOnly) return {};

    log(Format("Home asked to {}; arm-only, so not sent", what));
    afterRefusal.Set(pollAfterRefusal);
    return Fail(hap::Status::ReadOnly);
}

// Asks the cloud what has become of a write.
Result<void> System::followUp(const Result<void>& sent) {
    if (!sent && Is(sent.error(), http::ErrNotSent)) return sent;
    if (!sent) limit.Note(sent.error());
    soonAfterWrite.Set(firstReread);
    longAfterWrite.Set(secondReread);
    Wake();
    if (sent || Answered(sent.error())) return sent;
    return Error(sent.error().Text(), driver::ErrUnanswered);
}

// Polls.

void System::Run(const Context& context, const driver::Report& report) {
    // Poll calls `report` itself, because a poll that the rate limit prevents has no outcome.
    poller.Run(context, {}, [&](const Context& polling) -> Result<void> {
        Poll(polling, report);
        return {};
    });
}

void System::Poll(const Context& context, const driver::Report& report) {
    if (Limited()) return;
    ask();
    const auto base = api::State(context, Cloud, Saved.SID);
    Result<std::vector<SensorInfo>> list;
    if (base && pollsSensors) list = api::Sensors(context, Cloud, Saved.SID);
    if (context.Ended()) return;

    Result<void> outcome;
    if (!list) outcome = list.error();
    if (!base) outcome = base.error();
    if (!outcome) limit.Note(outcome.error());

    if (base) showBase(*base);
    for (const auto& accessory : accessories) {
        const bool isAlarm = accessory == accessories.front();
        const bool answered = isAlarm ? base.has_value() : outcome.has_value();
        if (!answered) {
            accessory->Missed();
        } else if (base->IsOffline) {
            accessory->Lost();
        } else if (isAlarm || !pollsSensors) {
            accessory->Answered();
        }
    }
    if (outcome && !base->IsOffline) showSensors(*list);
    const bool answers = outcome || RateLimited(outcome.error());
    Cloud.Outage.Note(answers, life.Time().Now().Mono);
    report(outcome);
}

void System::ask() {
    current.Ask();
    target.Ask();
    for (const auto& [serial, sensor] : sensors) sensor->Ask();
}

void System::showBase(const Base& base) {
    auto change = changeOfState(base.AlarmState);
    if (base.IsAlarming) change.current = triggered;
    apply(change, current, target, &driver::Hold::Answer);
    {
        const MutexLock lock(mutex);
        alarmState = base.AlarmState;
    }
    if (!base.Cameras) return;
    for (const auto& info : *base.Cameras) {
        const auto camera = cameras.find(info.UUID);
        if (camera != cameras.end()) camera->second->Polled(info);
    }
}

void System::showSensors(const std::vector<SensorInfo>& list) const {
    for (const auto& info : list) {
        if (auto* sensor = find(info.Serial)) sensor->Show(info);
    }
}

// Events.

void System::OnEvent(const Event& event) {
    if (event.SID != 0 && event.SID != Saved.SID) return;
    if (takeCameraEvent(event)) return;
    if (event.CID == cid::baseOffline) {
        accessories.front()->Lost();
        return;
    }
    if (auto* sensor = find(event.SensorSerial)) {
        if (event.CID == cid::motion && sensor->ShowMotion()) return;
        if (const auto state = lockStateAfter(event.CID)) sensor->ReportLock(*state);
    }
    apply(changeOfState(stateAfter(event.CID)), current, target, &driver::Hold::Report);
    afterEvent.Set(AnswersLag);  // until then, the answers prove nothing
    Wake();
}

bool System::takeCameraEvent(const Event& event) const {
    if (event.CID != cid::cameraMotion && event.CID != cid::doorbell) return false;
    if (auto* camera = cameraOf(event)) {
        camera->Moved();
        if (event.CID == cid::doorbell) camera->Rang();
    }
    return true;
}

CameraWatcher* System::cameraOf(const Event& event) const {
    const auto& digits = event.SensorSerial;
    for (const auto& [uuid, camera] : cameras) {
        if (uuid == event.Camera || (!digits.empty() && uuid.ends_with(digits))) return camera;
    }
    return nullptr;
}

// State.

std::string System::AlarmState() const {
    const MutexLock lock(mutex);
    return alarmState;
}

Sensor* System::find(const std::string& serial) const {
    const auto found = sensors.find(serial);
    return found == sensors.end() ? nullptr : found->second.get();
}

void System::log(const std::string& line) const {
    logf("simplisafe {}: {}", OneLine(Saved.Serial), line);
}

}  // namespace tarnwel::simplisafe
