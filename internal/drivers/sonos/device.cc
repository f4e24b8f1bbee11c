/*
 * Shows the rooms of a household as HomeKit accessories and keeps the two in step. Home's writes
 * go to the room's own player or its group's coordinator, while a periodic poll first updates the
 * topology and then reads the rooms in parallel. Both ways pass through Household::Ask, which
 * checks who lives at an address before it sends the request. Two counters of writes let a poll
 * notice that it overlapped a write, so that it doesn't put old values back.
 */
#include "internal/drivers/sonos/device.h"

#include <charconv>

#include "base/text.h"
#include "base/threads.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/identity.h"

namespace tarnwel::sonos {
namespace {

constexpr auto pollPeriod = std::chrono::seconds(15);
constexpr size_t maxPlayers = 100;  // a household has 32

// Home wants three numbers, but most players have another form: "79.1-56030".
std::string firmware(std::string_view text) {
    const char* next = text.data();
    const char* const end = next + text.size();
    uint64_t numbers[3] = {};
    for (auto& number : numbers) {
        // The first number needs no dot before it, the other two do. "79.1-56030" gives 79 and 1,
        // then meets a dash and falls back to "1.0.0", while "16.2.1-3" gives "16.2.1" and ignores
        // the rest. Empty text and numbers too big for 64 bits fall back too.
        const bool separated = &number == numbers || (next != end && *next++ == '.');
        const auto read = std::from_chars(next, end, number);
        if (!separated || read.ec != std::errc()) return "1.0.0";
        next = read.ptr;
    }
    return Format("{}.{}.{}", numbers[0], numbers[1], numbers[2]);
}

}  // namespace

Result<std::unique_ptr<Device>> Device::New(Household& household, const Player& player,
                                            hap::IDSource& ids) {
    // The write handlers capture the device's address, so it is created on the heap and stays
    // there. The constructor is private, which rules out make_unique.
    std::unique_ptr<Device> device(new Device(household, player));
    const auto name = player.Name();
    hap::Builder builder(ids, player.DeviceKey(),
                         {.Name = name,
                          .Manufacturer = "Sonos",
                          .Model = player.Model.empty() ? "Sonos" : player.Model,
                          .Serial = player.ID,
                          .Firmware = firmware(player.Firmware)});
    builder.AddPrimary("play", hap::service::Switch,
                       {hap::Name(name), device->playing, hap::StatusFault()});
    builder.Add("volume", hap::service::Lightbulb,
                {hap::Name(name + " Volume"), device->audible, device->volume});
    TRY(device->accessory, builder.Build());
    device->accessory->Await();
    return device;
}

Device::Device(Household& owner, Player saved)
    : household(owner),
      player(std::move(saved)),
      playing(hap::On()),
      audible(hap::On()),
      volume(hap::Brightness()) {
    // The handlers look up the place at each write, so that a room that has changed its group or
    // address is still found. They can capture locals by reference because write makes the request
    // before it returns.
    playing->OnWrite = [this](const hap::Value& value) {
        const bool play = value.TruthOr();
        return write(Format("play {}", play), household.Topology.CoordinatorOf(player.ID),
                     [&](const Context& context, const Client& coordinator) {
                         return play ? coordinator.Play(context) : coordinator.Pause(context);
                     });
    };
    audible->OnWrite = [this](const hap::Value& value) {
        const bool mute = !value.TruthOr();
        return write(Format("mute {}", mute), household.Topology.RoomOf(player.ID),
                     [&](const Context& context, const Client& room) {
                         return room.SetMute(context, mute);
                     });
    };
    volume->OnWrite = [this](const hap::Value& value) {
        const auto level = value.WholeOr();
        return write(Format("volume {}", level), household.Topology.RoomOf(player.ID),
                     [&](const Context& context, const Client& room) {
                         return room.SetVolume(context, level);
                     });
    };
}

// Waits up to 5 s for its turn and then gives the request another 5 s. The turn is held until the
// return. A write that gets no turn fails before it touches the counters, as it has sent nothing.
Result<void> Device::write(const std::string& what, const Topology::Place& to,
                           const request& make) {
    // The time limit starts after the wait for an earlier write, which may get no answer.
    TRY(const auto mine, writing.Take(Scope(household.Life, RequestTimeout)));
    const Scope limited(household.Life, RequestTimeout);
    writesBegun++;
    auto done =
        household.Ask(limited, to, [&](const Client& client) { return make(limited, client); });
    // This must also happen after a failure. If the counters stayed unequal, read would discard
    // its values from then on.
    writesEnded++;
    if (!done) household.Logf("sonos {}: {}: {}", player.Room, what, done.error());
    return done;
}

Result<void> Device::Poll(const Context& context) {
    const auto outcome = read(Scope(context, RequestTimeout));
    // Tests the outer context, not the 5 s limit of the reads: a player that is too slow counts as
    // missed, but the end of the bridge doesn't.
    if (context.Ended()) return context.Cause();  // says nothing about the player

    outcome ? accessory->Answered() : accessory->Missed();
    if (!outcome) return Wrap("sonos " + player.Room, outcome.error());
    return {};
}

Result<void> Device::read(const Context& context) {
    // Taken before the first request and compared with the writes begun after the last one. If 3
    // writes have begun and 2 have ended, the third is still under way, and 3 differs from 2. A
    // write that starts during the reads raises the other counter past this value, even if it also
    // ends in time.
    const uint64_t ended = writesEnded;
    const auto room = household.Topology.RoomOf(player.ID);
    TRY(const bool plays,
        household.Ask(context, household.Topology.CoordinatorOf(player.ID),
                      [&](const Client& coordinator) { return coordinator.Playing(context); }));
    TRY(const int level,
        household.Ask(context, room, [&](const Client& own) { return own.Volume(context); }));
    TRY(const bool muted,
        household.Ask(context, room, [&](const Client& own) { return own.Muted(context); }));
    // A write may have changed the values; the next poll shows them.
    if (writesBegun != ended) return {};
    playing->SetValue(plays);
    audible->SetValue(!muted);
    volume->SetValue(level);
    return {};
}

Household::Household(const driver::Env& env, const Account& account)
    : Life(env.Ctx),
      Topology(account),
      Logf(env.Logf),
      web(NewWebClient(env)),
      informant(account.Host) {
    // The devices keep a reference to this household, so they are created here, when its other
    // members exist.
    for (const auto& player : account.Players) {
        if (auto device = Device::New(*this, player, env.IDs)) {
            devices.push_back(*std::move(device));
        } else {
            env.Logf("sonos {}: {}; skipped", player.Room, device.error());
        }
    }
}

std::vector<hap::AccessoryPtr> Household::Accessories() const {
    std::vector<hap::AccessoryPtr> accessories;
    accessories.reserve(devices.size());
    for (const auto& device : devices) accessories.push_back(device->Accessory());
    return accessories;
}

void Household::Run(const Context& context, const driver::Report& report) {
    driver::Poller(context.Time(), pollPeriod).Run(context, report, [this](const Context& life) {
        return poll(life);
    });
}

// A player that doesn't describe itself counts as the right one.
Result<void> Household::identify(const Context& context, const Topology::Place& place) {
    MutexLock lock(mutex);
    const auto found = players.find(place.Host);
    if (found != players.end() && found->second == place.Player) return {};
    // The request runs without the lock, so that a silent player doesn't hold up the others. Two
    // threads may then identify the same host at once, and the second just stores its result
    // again.
    lock.Unlock();

    const auto said = Client(*web, place.Host).Describe(context);
    TRY(driver::CheckIdentity(place.Player, said ? said->ID : ""));
    lock.Lock();
    if (players.size() >= maxPlayers) players.clear();  // they are identified again
    players[place.Host] = place.Player;
    return {};
}

// Ask calls this after failures other than a UPnP fault, which shows that a player did answer. The
// address may have passed to another device, so the next request identifies it again.
void Household::doubt(const Topology::Place& place) {
    const MutexLock lock(mutex);
    players.erase(place.Host);
}

// Polls the rooms in parallel, since a silent one takes 5 s.
Result<void> Household::poll(const Context& context) {
    // Comes first, so that the rooms are asked at their current places. If it fails, they are
    // still polled with the places known so far.
    auto first = readTopology(context);
    std::vector<Result<void>> outcomes(devices.size());
    Threads threads;
    for (size_t i = 0; i < devices.size(); i++) {
        // Each thread writes only its own element, so the vector needs no lock, but it must not be
        // resized before Join. The index is copied because the loop goes on while threads run.
        // Without a new thread, the room is polled right here.
        const auto ask = [&, i] { outcomes[i] = devices[i]->Poll(context); };
        if (!threads.Start("sonos poll", ask)) ask();
    }
    threads.Join();
    for (auto& outcome : outcomes) {
        if (first) first = std::move(outcome);
    }
    return first;
}

// Asks the player that answered last. If that fails, asks all players at once.
Result<void> Household::readTopology(const Context& context) {
    auto groups = groupsFrom(context, informant);
    if (!groups) groups = askAll(context);
    if (!groups) return Wrap("sonos topology", groups.error());
    Topology.Follow(*groups);
    return {};
}

// The address may now belong to a player of another household, which knows only its own rooms.
Result<std::vector<Group>> Household::groupsFrom(const Context& context, const std::string& host) {
    TRY(auto groups, Client(*web, host).Groups(context));
    if (!Topology.HasRoomIn(groups)) return driver::ErrStranger;
    return groups;
}

Result<std::vector<Group>> Household::askAll(const Context& context) {
    Scope asking(context);
    // Guards the result and the informant while the threads run, and is separate from the
    // household's member of the same name.
    Mutex mutex;
    // Starts as a failure, which a later failure may replace. The first success stays, and its
    // host becomes the informant.
    Result<std::vector<Group>> first = Error("nobody answers");
    Threads threads;
    for (const auto& host : Topology.HostsToAsk()) {
        const auto ask = [&, host] {
            auto groups = groupsFrom(asking, host);
            const MutexLock lock(mutex);
            if (first) return;
            if (groups) informant = host;
            first = std::move(groups);
            // One answer is enough, so the requests still under way are ended and Join needn't
            // wait for silent players.
            if (first) asking.Cancel();
        };
        if (!threads.Start("sonos topology", ask)) ask();
    }
    threads.Join();
    return first;
}

}  // namespace tarnwel::sonos
