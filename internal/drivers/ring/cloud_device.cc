/*
 * Presents Ring's lights, sirens, chimes, intercoms and location modes as HomeKit accessories.
 * Listing::Poll fetches the devices and publishes a snapshot, from which the Update of each listed
 * device sets its characteristics; location modes aren't in the listing and have a Poll of their
 * own. Writes from Home go the other way, through a HeldWish or Cloud::Start, and are answered
 * before Ring's verdict is known. Devices keep references to the Cloud and hand out callbacks to
 * themselves, so the Cloud must outlive them and they must stay in place.
 */
#include "internal/drivers/ring/cloud_device.h"

#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "homekit/hap/accessory.h"
#include "internal/driver/kit/wish.h"
#include "internal/drivers/ring/cloud/api.h"
#include "internal/drivers/ring/parts.h"

// Each device sets its values with its mutex held, so that the newest ones are set last.
namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;
namespace service = hap::service;
using hap::Value;

// The limit for one call to Ring. An intercom also shows as unlocked for at most this long while
// its call is under way.
constexpr auto callTimeout = 30s;

// Records are replaced but not removed, so a device that one answer leaves out keeps its last
// known state. If an id is listed twice, the later record wins.
template <class Record>
void keep(const std::vector<Record>& listed, const std::set<int64_t>& wanted,
          std::map<int64_t, Record>& kept) {
    for (const auto& record : listed) {
        if (wanted.contains(record.ID)) kept[record.ID] = record;
    }
}

// The pointer leads into the map, so the caller must hold on to the snapshot while using it. An
// item without a number has no record.
template <class Record>
const Record* recordOf(const std::map<int64_t, Record>& records, std::optional<int64_t> id) {
    const auto found = id ? records.find(*id) : records.end();
    return found == records.end() ? nullptr : &found->second;
}

// Separates failures with a known outcome from those without. An HTTP status, a missing login or
// an unsent request settles the matter; after a timeout, for example, Ring may still have carried
// out the command, so that error becomes ErrUnanswered and keeps its text.
Result<void> orUnanswered(const Result<void>& sent) {
    const bool isSure = sent || HTTPStatusOf(sent.error()) != 0 ||
                        Is(sent.error(), ErrNotLoggedIn) || Is(sent.error(), http::ErrNotSent);
    if (isSure) return sent;
    return Error(sent.error().Text(), driver::ErrUnanswered);
}

// An On characteristic whose writes go to the cloud. It keeps the written value until a poll
// reports it.
class polledSwitch {
public:
    using Sending = std::function<Result<void>(const Context&, int64_t id, bool on)>;

    // `label` begins the log line of a failure.
    polledSwitch(const Cloud& cloud, std::optional<int64_t> id, std::string label, Sending send)
        : held(cloud.Life.Time(), hap::On()),
          wishes(
              held, cloud.Life, "ring call", callTimeout,
              [id, send = std::move(send)](const Context& context, const Value& on) {
                  // The 0 never reaches Ring, because OnWrite turns down writes to an item without
                  // a number.
                  return orUnanswered(send(context, id.value_or(0), on.TruthOr()));
              },
              [&cloud, label = std::move(label)](const Value&, const Error& why) {
                  cloud.Logf("{}: {}", label, why);
              }) {
        // Accepting the wish is all that Home gets to know. If the call fails later, the callback
        // above logs it.
        held.Char->OnWrite = [this, id](const Value& on) -> Result<void> {
            if (!id) return hap::Fail(hap::Status::InvalidValue);
            wishes.Set(on);
            return {};
        };
    }

    const hap::CharacteristicPtr& On() const { return held.Char; }
    void Report(bool on) { held.Report(on); }

private:
    // The order matters: wishes is built on held and has to be destroyed before it.
    driver::Hold held;
    driver::HeldWish wishes;
};

// A camera's light or siren.
class cameraSwitch final : public CloudDevice {
public:
    cameraSwitch(hap::Builder& builder, const Item& item, const Cloud& cloud)
        : id(item.Number()),
          isLight(item.Kind == kind::Light),
          power(cloud, id, Format("ring camera {}: {}", item.ID, item.Kind),
                [this, &cloud](const Context& context, int64_t camera, bool on) {
                    return (isLight ? SetLight : SetSiren)(context, cloud.Client, camera, on);
                }),
          cloud(cloud) {
        builder.AddPrimary(item.Kind, isLight ? service::Lightbulb : service::Switch,
                           {hap::Name(item.Name), power.On()});
    }

    bool Update() override {
        const auto polled = cloud.Listing.Latest();
        const auto* camera = recordOf(polled->Cameras, id);
        // Until a poll has listed the camera there is nothing to report, and it counts as
        // unreachable.
        if (camera == nullptr) return false;
        power.Report(isLight ? camera->LightOn() : camera->SirenOn());
        return !camera->Offline();
    }

private:
    // This has to stay before power, whose constructor takes the id.
    const std::optional<int64_t> id;
    const bool isLight;
    polledSwitch power;
    const Cloud& cloud;
};

// A switch that makes a chime play a sound. It turns off again after a second.
class playButton {
public:
    playButton(const Cloud& cloud, const Item& chime, const char* sound)
        : release(cloud.Life.Time(), [this] { On->SetValue(false); }) {
        // The item is copied and `this` is left out, so the call depends on neither the button nor
        // the caller's item. The sound is kept as a bare pointer and must be a literal.
        const auto play = [&cloud, chime, sound](const Context& context) {
            const auto played = PlaySound(context, cloud.Client, chime.Number().value_or(0), sound);
            if (played) return;
            cloud.Logf("ring chime {}: play {}: {}", chime.Name, sound, played.error());
        };
        On->Update(false);  // after a restart nobody holds the button
        On->OnWrite = [this, &cloud, play](const Value& value) -> Result<void> {
            // Turning the button off by hand needs no call.
            if (!value.TruthOr()) return {};
            // The timer is set before the call is started, so the button also springs back when
            // Start fails.
            release.Set(1s);
            return cloud.Start(play);
        };
    }

    const hap::CharacteristicPtr On = hap::On();

private:
    // Declared after On so that it is destroyed first, as its callback sets On.
    Timer release;
};

class chime final : public CloudDevice {
public:
    chime(hap::Builder& builder, const Item& item, const Cloud& cloud)
        : id(item.Number()),
          snooze(cloud, id, Format("ring chime {}: snooze", item.Name),
                 [&cloud](const Context& context, int64_t number, bool on) {
                     // Turning the switch on snoozes for a day; a length of zero ends the snooze.
                     return Snooze(context, cloud.Client, number, on ? 24h : 0h);
                 }),
          ding(cloud, item, "ding"),
          motion(cloud, item, "motion"),
          cloud(cloud) {
        builder.AddPrimary("snooze", service::Switch,
                           {hap::Name(item.Name + " Snooze"), snooze.On()});
        builder.Add("play-ding", service::Switch, {hap::Name(item.Name + " Play Ding"), ding.On});
        builder.Add("play-motion", service::Switch,
                    {hap::Name(item.Name + " Play Motion"), motion.On});
    }

    bool Update() override {
        const auto polled = cloud.Listing.Latest();
        const auto* record = recordOf(polled->Chimes, id);
        if (record == nullptr) return false;
        snooze.Report(record->Snoozed());
        return !record->Offline();
    }

private:
    const std::optional<int64_t> id;
    polledSwitch snooze;
    playButton ding;
    playButton motion;
    const Cloud& cloud;
};

// A door opener with a bell. The door locks again by itself. Ring reports neither the unlocking nor
// the locking.
class intercom final : public CloudDevice {
public:
    intercom(hap::Builder& builder, const Item& item, const Cloud& cloud)
        : item(item), cloud(cloud), relock(cloud.Life.Time(), [this] { Update(); }) {
        // With no report from Ring to go by, the lock starts out as secured.
        current->Update(bolt::Secured);
        target->Update(bolt::Secured);
        target->OnWrite = [this](const Value& value) { return write(value.WholeOr()); };
        builder.AddPrimary(item.Kind, service::LockMechanism,
                           {hap::Name(item.Name), current, target});
        builder.Add("doorbell", service::Doorbell, {hap::Name(item.Name), bell});
        AddBattery(builder, level, low);
    }

    // Runs after polls, after writes and when relock fires. The lock state is worked out from the
    // clock each time, so it doesn't matter which of them comes first.
    bool Update() override {
        const MutexLock lock(mutex);
        const int state = cloud.Now() < unlockedUntil ? bolt::Unsecured : bolt::Secured;
        current->SetValue(state);
        target->SetValue(state);

        const auto polled = cloud.Listing.Latest();
        const auto* record = recordOf(polled->Intercoms, item.Number());
        // The lock and bell don't depend on the listing, so without a record only the battery
        // values stay as they were.
        if (record == nullptr) return true;
        // An intercom that tells no level counts as full, or Home would warn of a low battery.
        const int percent = record->BatteryLevel().value_or(100);
        level->SetValue(percent);
        low->SetValue(percent < minGoodBattery);
        return !record->Offline();
    }

    bool PressBell() override {
        const MutexLock lock(mutex);
        // The interval runs from the last press passed on. Of presses at 0, 10 and 16 seconds the
        // first and third reach Home; the second is swallowed but still reported as handled.
        if (cloud.Now() >= nextPress) {
            nextPress = cloud.Now() + minPressInterval;
            bell->Send(hap::SinglePress);
        }
        return true;
    }

private:
    static constexpr auto openTime = 5s;
    static constexpr auto minPressInterval = 15s;
    static constexpr int minGoodBattery = 20;

    Result<void> write(int64_t state) {
        // No command goes to Ring for locking, since the door does that itself. This only ends the
        // time for which it is shown as unlocked.
        if (state == bolt::Secured) {
            unlockedFor(0s);
            Update();
            return {};
        }
        const auto id = item.Number();
        if (!id) return hap::Fail(hap::Status::InvalidValue);
        // This comes before the call starts, so that a poll in the meantime doesn't show the door
        // as locked again. open() replaces the time once the outcome is known.
        unlockedFor(callTimeout);
        const auto started =
            cloud.Start([this, number = *id](const Context& context) { open(context, number); });
        if (!started) unlockedFor(0s);
        return started;
    }

    void open(const Context& context, int64_t id) {
        const auto opened = Unlock(context, cloud.Client, id);
        // The end time is fixed before the timer is set, so relock fires no earlier than that and
        // its Update finds the door secured. If the call takes 2 seconds, Home shows the door as
        // unlocked for about 7. A failure ends the state at once.
        unlockedFor(opened ? openTime : 0s);
        if (opened) relock.Set(openTime);
        Update();
        cloud.Logf(opened ? Format("ring {}: unlocked from Home", item.Name)
                          : Format("ring {}: unlock: {}", item.Name, opened.error()));
    }

    // Takes the mutex itself, as Update does, so neither may be called with it held.
    void unlockedFor(Duration time) {
        const MutexLock lock(mutex);
        unlockedUntil = cloud.Now() + time;
    }

    const Item item;
    const Cloud& cloud;
    const hap::CharacteristicPtr current = hap::LockCurrentState();
    const hap::CharacteristicPtr target = hap::LockTargetState();
    const hap::CharacteristicPtr bell = hap::SwitchEvent();
    const hap::CharacteristicPtr level = hap::BatteryLevel();
    const hap::CharacteristicPtr low = hap::StatusLowBattery();

    Mutex mutex;
    MonoTime unlockedUntil GUARDED_BY(mutex);
    MonoTime nextPress GUARDED_BY(mutex);

    // Declared last so that it is destroyed first: its callback uses the mutex and the
    // characteristics above.
    Timer relock;
};

// The mode of a location without an alarm, as a security system.
class locationMode final : public CloudDevice {
public:
    locationMode(hap::Builder& builder, const Item& item, const Cloud& cloud)
        : item(item), cloud(cloud) {
        target.Char->OnWrite = [this](const Value& wanted) -> Result<void> {
            wishes.Set(wanted);
            return {};
        };
        builder.AddPrimary(item.Kind, service::SecuritySystem,
                           {hap::Name(item.Name), current.Char, target.Char});
    }

    Result<void> Poll(const Context& context) override {
        // Both holds are asked before the request leaves and answered after it, so a write made in
        // between falls between the two. If the request fails, TRY returns early and the shown
        // mode stays.
        current.Ask();
        target.Ask();
        TRY(const auto told, GetLocationMode(context, cloud.Client, item.ID));
        current.Answer(stateOf(told.Mode));
        target.Answer(stateOf(told.Mode));
        return {};
    }

    // Nothing to do here, since the state comes from Poll and not from the listing.
    bool Update() override { return true; }

private:
    // Modes without a counterpart, such as "disabled", "unset" or an empty one, show as disarmed.
    static int stateOf(std::string_view mode) {
        if (mode == "away") return security::Away;
        return mode == "home" ? security::Home : security::Disarmed;
    }

    // Ring has no mode for the remaining HomeKit states, so night arming becomes "home" as well.
    static const char* modeOf(int64_t wanted) {
        if (wanted == security::Away) return "away";
        return wanted == security::Disarmed ? "disarmed" : "home";
    }

    // Shows an accepted mode at once, even while Ring's answers to polls are still older.
    Result<void> send(const Context& context, const char* mode) {
        auto sent = SetLocationMode(context, cloud.Client, item.ID, mode);
        if (sent) {
            // The wish belongs to target alone, so the written value of current has to be recorded
            // by hand.
            current.Sent(current.Write(stateOf(mode)));
            current.Char->SetValue(stateOf(mode));
        }
        return orUnanswered(sent);
    }

    const Item item;
    const Cloud& cloud;
    driver::Hold current{cloud.Life.Time(), hap::SecurityCurrentState()};
    driver::Hold target{cloud.Life.Time(), hap::SecurityTargetState()};
    driver::HeldWish wishes{
        target,
        cloud.Life,
        "ring call",
        callTimeout,
        [this](const Context& context, const Value& wanted) {
            return send(context, modeOf(wanted.WholeOr()));
        },
        [this](const Value&, const Error& why) { cloud.Logf("ring {}: {}", item.Name, why); }};
};

}  // namespace

// Collects the numbers of the configured items; keep() drops records of other devices. Items
// without a number are skipped.
Listing::Listing(Client& client, const std::vector<Item>& items, Logf logf)
    : client(client), logf(std::move(logf)) {
    for (const auto& item : items) {
        if (const auto id = item.Number()) wanted.insert(*id);
    }
}

// Changes a copy of the latest snapshot and then swaps it in, so readers can go on using the one
// they hold. The count of misses and the logged health are touched without the mutex, so polls
// must not overlap.
Result<void> Listing::Poll(const Context& context) {
    const auto devices = RingDevices(context, client);
    auto next = std::make_shared<Polled>(*Latest());
    if (devices) {
        const auto cameras = devices->Cameras();
        keep(cameras, wanted, next->Cameras);
        keep(devices->Intercoms(), wanted, next->Intercoms);
        keep(devices->Chimes, wanted, next->Chimes);
        logHealth(cameras);
    }
    missed = devices ? 0 : missed + 1;
    // Going online takes a successful poll. After that, failures are bridged until their count
    // reaches the limit: if it were 3, the first two would change nothing and the third would end
    // it.
    next->Online = devices || (next->Online && missed < hap::MissedUntilAway);

    const MutexLock lock(mutex);
    latest = std::move(next);
    // Waiters are woken after a failed poll too; AwaitCamera checks its condition again each time.
    changed.NotifyAll();
    if (!devices) return devices.error();
    return {};
}

// Covers the whole account, not just the configured cameras. The map is rebuilt from this answer,
// so cameras that are gone are forgotten and get a fresh line if they return.
void Listing::logHealth(const std::vector<Camera>& cameras) {
    auto before = std::exchange(loggedHealth, {});
    for (const auto& camera : cameras) {
        const auto health = camera.HealthOf();
        const auto summary = health.Summary();
        auto& logged = before[camera.ID];
        // A key is never empty because of its separators, so a new camera is logged as soon as it
        // has a summary. An empty summary leaves the old key in place, and a report that comes
        // back unchanged isn't logged twice.
        if (!summary.empty() && health.Key() != logged) {
            logged = health.Key();
            logf("ring camera {} ({}): {}", OneLine(camera.Description), camera.ID, summary);
        }
        loggedHealth[camera.ID] = logged;
    }
}

// The lock covers only the copying of the pointer; the snapshot behind it no longer changes.
std::shared_ptr<const Polled> Listing::Latest() const {
    const MutexLock lock(mutex);
    return latest;
}

// Waits until a poll has succeeded and the camera is known, and returns a copy. The id must belong
// to a configured item: others are never kept, and the wait for them ends only with the context.
Result<Camera> Listing::AwaitCamera(const Context& context, int64_t id) const {
    const MutexLock lock(mutex);
    const auto isKnown = [&]() REQUIRES(mutex) {
        return latest->Online && latest->Cameras.contains(id);
    };
    if (!changed.Wait(context, mutex, isKnown)) return context.Cause();
    return latest->Cameras.at(id);
}

// Success means that the call was started, not that it worked, so the call itself has to log or
// show its outcome. Its context ends with Life or after callTimeout.
Result<void> Cloud::Start(std::function<void(const Context&)> call) const {
    const auto run = [this, call = std::move(call)] { call(Scope(Life, callTimeout)); };
    if (Calls.Start("ring call", run)) return {};
    return hap::Fail(hap::Status::OutOfResources);
}

std::unique_ptr<CloudDevice> NewCloudDevice(hap::Builder& builder, const Item& item,
                                            const Cloud& cloud) {
    if (item.Kind == kind::Light || item.Kind == kind::Siren) {
        return std::make_unique<cameraSwitch>(builder, item, cloud);
    }
    if (item.Kind == kind::Chime) return std::make_unique<chime>(builder, item, cloud);
    if (item.Kind == kind::Intercom) return std::make_unique<intercom>(builder, item, cloud);
    if (item.Kind == kind::Mode) return std::make_unique<locationMode>(builder, item, cloud);
    // Other kinds have no device here, so the caller must check for null.
    return nullptr;
}

}  // namespace tarnwel::ring
