/*
 * Keeps one garage door accessory in step with its board. Run's loop connects again and again:
 * follow first proves through identify that the right board answers, then reads its event stream
 * and hands each state to apply, which stores the entity's address and updates the
 * characteristics. Home's writes come in on other threads, take turns in send and reach the board
 * through command, which needs an address that apply has stored. `mutex` guards what both sides
 * share, `showing` orders the loop and the doubt timer. Where both are held, `showing` is taken
 * first, and neither is held during a request.
 */
#include "internal/drivers/ratgdo/device.h"

#include <algorithm>

#include "base/text.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/reconnect.h"

namespace tarnwel::ratgdo {
namespace {

constexpr Backoff::Rule pauseRule{.First = std::chrono::seconds(1), .Max = std::chrono::minutes(1)};

constexpr Duration restOfScene = std::chrono::seconds(3);
constexpr Duration untilOpenerIsReached = std::chrono::seconds(10);
constexpr Duration timeToRestart = std::chrono::seconds(3);  // the board needs longer
constexpr Duration maxPause = std::chrono::seconds(30);
constexpr Duration maxSilence = std::chrono::seconds(15);  // boards ping every ten

constexpr ErrorKind errNewNeighbor{"its IP address may now belong to another device"};

constexpr int open = 0, closed = 1;
constexpr int unsecured = 0, secured = 1, jammed = 2;

constexpr hap::EnumMaker currentDoorState{
    .Type = hap::characteristic::CurrentDoorState, .Max = 4, .Initial = closed};
constexpr hap::EnumMaker targetDoorState{
    .Type = hap::characteristic::TargetDoorState, .Perms = hap::ReadWriteNotify, .Initial = closed};
constexpr hap::FlagMaker obstructionDetected{.Type = hap::characteristic::ObstructionDetected};

// What holds for the login at a new address doesn't hold for whoever is at the old one.
std::pair<std::string, std::string> placeOf(const Account& board) { return {board.ID, board.Host}; }

}  // namespace

// Members are initialised in the order of their declaration. `account` must stay ahead of client,
// login, toldMAC and told, which read it after `saved` has been moved from.
Device::Device(const driver::Env& env, Account saved)
    : life(env.Ctx),
      world(env),
      account(std::move(saved)),
      client(env, account.Host, account.Login, [this] { return checkNeighbor(); }),
      logf(env.Logf),
      current(currentDoorState()),
      target(env.Ctx.Time(), targetDoorState(), driver::Hold::DevicePatience),
      obstruction(obstructionDetected()),
      lightOn(env.Ctx.Time(), hap::On(), driver::Hold::DevicePatience),
      lockCur(hap::LockCurrentState()),
      lockTarget(env.Ctx.Time(), hap::LockTargetState(), driver::Hold::DevicePatience),
      motion(hap::MotionDetected()),
      login(env, Accounts, account, placeOf, &Account::Login),
      toldMAC(env, Accounts, account, placeOf, &Account::ToldMAC),
      told(account.ToldMAC),
      doubtOver(life.Time(), [this] { believeOpen(); }) {
    target.Char->OnWrite = [this](const hap::Value& value) {
        return moveDoor(value.WholeOr() == open);
    };
    lightOn.Char->OnWrite = [this](const hap::Value& value) {
        return write(lightOn, value, kind::Light, value.TruthOr() ? "turn_on" : "turn_off");
    };
    lockTarget.Char->OnWrite = [this](const hap::Value& value) {
        return write(lockTarget, value, kind::Lock, value.WholeOr() == secured ? "lock" : "unlock");
    };
}

Result<hap::AccessoryPtr> Device::Build(hap::IDSource& ids) const {
    const auto name = account.Label();
    // A feature that the saved account lacks gets no service, though its characteristic exists and
    // apply goes on updating it.
    const auto has = [&](std::string_view feature) {
        return std::ranges::count(account.Features, feature) > 0;
    };
    hap::Builder builder(ids, account.DeviceKey(),
                         {.Name = name,
                          .Manufacturer = "ratgdo",
                          .Model = "ratgdo (ESPHome)",
                          .Serial = account.ID,
                          .Firmware = account.Firmware});
    builder.Reserve("info");
    builder.AddPrimary("door", hap::service::GarageDoorOpener,
                       {current, target.Char, obstruction, hap::Name(name), hap::StatusFault()});
    if (has(kind::Light)) {
        builder.Add("light", hap::service::Lightbulb, {lightOn.Char, hap::Name(name + " Light")});
    }
    if (has(kind::Lock)) {
        builder.Add("lock", hap::service::LockMechanism,
                    {lockCur, lockTarget.Char, hap::Name(name + " Remotes")});
    }
    if (has(kind::Motion)) {
        builder.Add("motion", hap::service::MotionSensor, {motion, hap::Name(name + " Motion")});
    }
    return builder.Build();
}

// A button press while the door moves stops it.
Result<void> Device::moveDoor(bool opening) {
    // Example: Home asks for open while the door is Closing, so `against` is true and the board
    // gets "stop". This goes past the target's Hold, since the door will reach neither end. A wish
    // in the direction of travel goes out as a normal open or close.
    bool against = false;
    {
        const MutexLock lock(mutex);
        against = door == (opening ? DoorState::Closing : DoorState::Opening);
    }
    if (against) return send(kind::Door, "stop");
    return write(target, opening ? open : closed, kind::Door, opening ? "open" : "close");
}

Result<void> Device::write(driver::Hold& held, const hap::Value& value, std::string_view what,
                           std::string_view action) {
    return held.Send(value, [&] { return send(what, action); });
}

// `mine` keeps the turn until the return, so one command is under way at a time. The silence is
// checked after the turn is taken, because a write that queued behind a failing one learns only
// then that the board is silent. Say the light times out at 0 s: silentUntil is 3 s, a lock write
// at 1 s fails without a request, and one at 3 s is sent again. Other errors, such as a 404, start
// no silence.
Result<void> Device::send(std::string_view what, std::string_view action) {
    TRY(const auto mine, commands.Take(life));
    if (what != kind::Door && life.Time().Now().Mono < silentUntil) return ErrTimeout;
    auto done = command(what, action);
    if (!done && (Is(done.error(), ErrTimeout) || Is(done.error(), driver::ErrStranger))) {
        silentUntil = life.Time().Now().Mono + restOfScene;
    }
    return done;
}

// Copies the entity so that `mutex` is free during the request, when checkNeighbor and the event
// loop lock it. On errNewNeighbor it identifies the board again and retries once. If identify
// fails, its error replaces the first, so send can see a timeout or a stranger.
Result<void> Device::command(std::string_view what, std::string_view action) {
    Entity entity;
    {
        const MutexLock lock(mutex);
        const auto found = entities.find(what);
        if (found == entities.end()) {
            return Errorf("ratgdo: the board hasn't reported its {} yet", what);
        }
        entity = found->second;
    }
    auto done = client.Command(life, entity, action);
    if (!done && Is(done.error(), errNewNeighbor)) {
        done = identify(life);
        if (done) done = client.Command(life, entity, action);
    }
    if (!done) logf("ratgdo: {} {}: {}", what, action, done.error());
    return done;
}

void Device::Run(const Context& context, const driver::Report& report) {
    const auto failed = [&](const Error& why) { report(why); };
    driver::Reconnect(context, pauseRule, failed, [&](Backoff& pauses) {
        // The pauses start over only once the board has told its door's state, not as soon as it
        // connects. A board that hangs up earlier is tried less and less often, down to once a
        // minute.
        return follow(context, [&] {
            pauses.Reset();
            report({});
        });
    });
}

Error Device::follow(const Context& context, const std::function<void()>& heard) {
    // Somebody may have added the board again, since it does without Digest now.
    if (login.Renew() && !login->Digest) client.ForgetDigest();
    if (toldMAC.Renew()) {
        const MutexLock lock(mutex);
        told = *toldMAC;
    }
    // This must come before Events, so that nothing from a stranger's stream reaches apply. After
    // other failures the entities stay, and commands still find their addresses between
    // connections.
    if (const auto same = identify(context); !same) {
        if (Is(same.error(), driver::ErrStranger)) {
            const MutexLock lock(mutex);
            entities.clear();  // only the next event stream fills it again
        }
        return same.error();
    }
    // identify has just set `told`, if only to an empty text for a board that tells no address.
    // Saving even that keeps "tells nothing" apart from "not asked yet".
    if (!*toldMAC) {
        toldMAC.Learn([&](std::optional<std::string>& saved) {
            const MutexLock lock(mutex);
            saved = told;
        });
    }
    bool first = true;
    const auto onState = [&](const EntityState& state) {
        apply(state, first);
        const bool isDoor = state.Kind() == kind::Door && state.Door();
        // The exchange runs only for a readable door state, so reports of other kinds that come
        // earlier leave `first` true for the door.
        if (!isDoor || !std::exchange(first, false)) return;
        heard();
        if (!client.AsksForDigest() || login->Digest) return;
        login.Learn([](Login& saved) { saved.Digest = true; });
    };
    auto why = client.Events(context, onState, [&](const std::string&) {
        const MutexLock lock(mutex);
        heardAt = life.Time().Now().Mono;
    });
    const MutexLock lock(showing);
    // With inDoubt cleared, believeOpen ignores a timer that fires between connections. doubtBegan
    // stays, so the next connection can go on counting.
    if (std::exchange(inDoubt, false)) doubtPaused = life.Time().Now().Mono;
    return why;
}

// The address may now belong to another board, or this board may use a Wi-Fi repeater. Only an open
// connection ensures that the neighbour table is up to date. If both boards are behind a repeater,
// only the silence of this one's event stream shows it.
Result<void> Device::checkNeighbor() {
    const auto seen = driver::NeighborMAC(account.Host);
    const auto now = life.Time().Now().Mono;
    const MutexLock lock(mutex);
    // An unset neighbor equals no text, not even an empty one. So once a stranger has answered,
    // the board must be identified again before this passes.
    if (seen == neighbor && now - heardAt <= maxSilence) return {};
    return errNewNeighbor;
}

// Another saved board may tell the same: one has the other's configuration, or it is the other one
// that answers. Then the network must show this board's address, and not a repeater's for both.
Result<void> Device::checkOthers(const std::string& tells, const std::string& seen) const {
    // A board may tell only the end of its address, so the address seen is its own if it ends with
    // that. An unknown address counts as own here too, which leaves the verdict to CheckIdentity.
    const bool isOwn = seen.empty() || seen.ends_with(tells);
    for (const auto& other : Accounts.Load(world).value_or(std::vector<Account>())) {
        if (other.ID == account.ID || other.ToldMAC != tells) continue;
        if (!isOwn && other.MAC == seen) return Detailed(driver::ErrStranger, other.Label());
        TRY(driver::CheckIdentity(account.MAC, seen));
    }
    return {};
}

// Runs on the loop and on the threads of Home's writes, so it asks the board without holding
// `mutex`. The neighbour table is read after Confirm, whose connection has brought it up to date.
// Success renews neighbor and heardAt, which satisfies checkNeighbor for 15 seconds unless the
// stream extends that. A stranger unsets neighbor, while a timeout leaves it.
Result<void> Device::identify(const Context& context) {
    std::optional<std::string> expected;
    {
        const MutexLock lock(mutex);
        expected = told;
    }
    auto confirmed = client.Confirm(context, account.MAC, expected);
    const auto seen = driver::NeighborMAC(account.Host);
    if (confirmed && !confirmed->empty()) {
        const auto same = checkOthers(*confirmed, seen);
        if (!same) confirmed = same.error();
    }
    const MutexLock lock(mutex);
    if (!confirmed) {
        if (Is(confirmed.error(), driver::ErrStranger)) neighbor.reset();
        return confirmed.error();
    }
    if (!told) told = *confirmed;
    neighbor = seen;
    heardAt = life.Time().Now().Mono;
    return {};
}

// The address is stored before the value is shown, so that a write that follows at once finds it.
// The map holds only a view of the kind, so Kind must return text that outlives the report.
void Device::apply(const EntityState& report, bool isFirst) {
    const auto what = report.Kind();
    if (what.empty()) return;
    {
        const MutexLock lock(mutex);
        entities[what] = report.Address();
    }
    if (what == kind::Door) {
        if (const auto state = report.Door()) hearDoor(*state, isFirst);
    }
    if (what == kind::Lock) showLock(UpperCase(report.State));
    if (what == kind::Light) lightOn.Report(report.On());
    if (what == kind::Motion) motion->SetValue(report.On());
    if (what == kind::Obstruction) obstruction->SetValue(report.On());
}

// A board that has just started says "open" until it has reached the opener. So when the first word
// of a connection is that a closed door is open, it counts only if it lasts. That may take several
// connections, if all are short. Pauses in which the board may have started again don't count.
void Device::hearDoor(DoorState state, bool isFirst) {
    const MutexLock lock(showing);
    // Anything but "open" is believed at once and ends the doubt. A later "open" in the same
    // connection leaves inDoubt as it is, so it isn't shown early either.
    if (state != DoorState::Open) {
        inDoubt = false;
    } else if (isFirst && current->IsKnown() && current->Value().WholeOr() == closed) {
        // Say the doubt begins at 0 s, so rest is 10 s, and the connection ends at once. If the
        // next one says "open" at 2 s, the pause counts and rest is 8 s. If it comes at 5 s, the
        // board may have restarted: doubtBegan moves to 5 s and rest is 10 s again. After more
        // than 30 s the doubt begins anew.
        const auto now = life.Time().Now().Mono;
        const auto pause = now - doubtPaused;
        if (doubtBegan && pause > timeToRestart) *doubtBegan += pause;
        if (!doubtBegan || pause > maxPause) doubtBegan = now;
        const auto rest = *doubtBegan + untilOpenerIsReached - now;
        inDoubt = rest > Duration();
        if (inDoubt) doubtOver.Set(rest);
    }
    if (!inDoubt) showDoor(state);
}

void Device::believeOpen() {
    const MutexLock lock(showing);
    // The timer of an earlier doubt may come late.
    if (!inDoubt || life.Time().Now().Mono < *doubtBegan + untilOpenerIsReached) return;
    inDoubt = false;
    showDoor(DoorState::Open);
}

// The numbers of DoorState go to Home unchanged, so they must stay those of the characteristic,
// such as 0 for open and 4 for stopped. A door that stopped halfway has reached neither target, so
// the last target stays.
void Device::showDoor(DoorState state) {
    doubtBegan.reset();
    {
        const MutexLock lock(mutex);
        door = state;
    }
    current->SetValue(static_cast<int>(state));
    if (state != DoorState::Stopped) {
        target.Report(state == DoorState::Open || state == DoorState::Opening ? open : closed);
    }
}

// A jam changes only the current state, and the target keeps what was last wanted. Unknown words
// change nothing.
void Device::showLock(const std::string& state) {
    if (state == "JAMMED") lockCur->SetValue(jammed);
    if (state != "LOCKED" && state != "UNLOCKED") return;
    const int value = state == "LOCKED" ? secured : unsecured;
    lockCur->SetValue(value);
    lockTarget.Report(value);
}

}  // namespace tarnwel::ratgdo
