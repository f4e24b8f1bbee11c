#include "internal/drivers/sonos/device.h"

#include <charconv>

#include "base/text.h"
#include "homekit/hap/builder.h"

namespace tarnwel::sonos {
namespace {

constexpr auto pollPeriod = std::chrono::seconds(15);
constexpr int missesUntilDown = 3;

// Home wants three numbers, and most players have another form: "79.1-56030".
std::string firmware(std::string_view text) {
    const char* next = text.data();
    const char* const end = next + text.size();
    uint64_t numbers[3] = {};
    for (auto& number : numbers) {
        const bool separated = &number == numbers || (next != end && *next++ == '.');
        const auto read = std::from_chars(next, end, number);
        if (!separated || read.ec != std::errc()) return "1.0.0";
        next = read.ptr;
    }
    return Format("{}.{}.{}", numbers[0], numbers[1], numbers[2]);
}

}  // namespace

Result<std::unique_ptr<Device>> Device::New(const Common& common, const Player& player,
                                            hap::IDSource& ids) {
    std::unique_ptr<Device> device(new Device(common, player));
    const auto name = player.Name();
    hap::Builder builder(ids, player.DeviceKey(),
                         {.Name = name,
                          .Manufacturer = "Sonos",
                          .Model = player.Model.empty() ? "Sonos" : player.Model,
                          .Serial = player.ID,
                          .Firmware = firmware(player.Firmware)});
    builder.AddPrimary("play", hap::service::Switch,
                       {hap::Name(name), device->playing, device->fault});
    builder.Add("volume", hap::service::Lightbulb,
                {hap::Name(name + " Volume"), device->audible, device->volume});
    TRY(device->accessory, builder.Build());
    return device;
}

Device::Device(const Common& common, Player player)
    : common(common),
      player(std::move(player)),
      playing(hap::On()),
      fault(hap::StatusFault()),
      audible(hap::On()),
      volume(hap::Brightness()) {
    playing->OnWrite = [this](const hap::Value& value) {
        const bool play = value.TruthOr();
        return write(Format("play {}", play), [&](const Context& context) {
            return play ? coordinator().Play(context) : coordinator().Pause(context);
        });
    };
    audible->OnWrite = [this](const hap::Value& value) {
        const bool mute = !value.TruthOr();
        return write(Format("mute {}", mute),
                     [&](const Context& context) { return own().SetMute(context, mute); });
    };
    volume->OnWrite = [this](const hap::Value& value) {
        const auto level = value.WholeOr();
        return write(Format("volume {}", level),
                     [&](const Context& context) { return own().SetVolume(context, level); });
    };
}

Client Device::own() const { return {*common.Web, common.Topology.HostOf(player.ID)}; }

Client Device::coordinator() const {
    return {*common.Web, common.Topology.CoordinatorHostOf(player.ID)};
}

Result<void> Device::write(const std::string& what,
                           const std::function<Result<void>(const Context&)>& request) {
    writesBegun++;
    auto done = request(Scope(common.Life, RequestTimeout));
    writesEnded++;
    if (!done) common.Logf(Format("sonos {}: {}: {}", player.Room, what, done.error()));
    return done;
}

Result<void> Device::Poll(const Context& context) {
    const auto outcome = read(Scope(context, RequestTimeout));
    if (context.Ended()) return context.Cause();  // which says nothing about the player

    missed = outcome ? 0 : std::min(missed + 1, missesUntilDown);
    ShowReachability();
    if (!outcome) return Wrap("sonos " + player.Room, outcome.error());
    return {};
}

Result<void> Device::read(const Context& context) {
    const uint64_t ended = writesEnded;
    TRY(const bool plays, coordinator().Playing(context));
    TRY(const int level, own().Volume(context));
    TRY(const bool muted, own().Muted(context));
    if (writesBegun != ended) return {};  // a write may have overtaken this; the next poll shows it
    playing->SetValue(plays);
    audible->SetValue(!muted);
    volume->SetValue(level);
    return {};
}

void Device::ShowReachability() {
    const bool down = missed >= missesUntilDown;
    fault->SetValue(down ? 1 : 0);
    accessory->SetReachable(!down);
}

Household::Household(const driver::Env& env, const Account& account)
    : common{env.Ctx, NewWebClient(env), Topology(account), env.Logf} {
    for (const auto& player : account.Players) {
        if (auto device = Device::New(common, player, env.IDs)) {
            devices.push_back(*std::move(device));
        } else {
            env.Logf(Format("sonos {}: {}; skipped", player.Room, device.error()));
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
    // The report marks all rooms alike, but one unplugged speaker must not silence the others.
    const auto reportAndCorrect = [&](const Result<void>& outcome) {
        report(outcome);
        for (const auto& device : devices) device->ShowReachability();
    };
    driver::Poller(context.Time(), pollPeriod)
        .Run(context, reportAndCorrect, [this](const Context& life) { return poll(life); });
}

Result<void> Household::poll(const Context& context) {
    auto first = readTopology(context);
    for (const auto& device : devices) {
        auto outcome = device->Poll(context);
        if (first) first = std::move(outcome);
    }
    return first;
}

Result<void> Household::readTopology(const Context& context) {
    Result<std::vector<Group>> groups;
    for (const auto& host : common.Topology.HostsToAsk()) {
        groups = Client(*common.Web, host).Groups(context);
        if (groups) break;
    }
    if (!groups) return Wrap("sonos topology", groups.error());
    common.Topology.Follow(*groups);
    return {};
}

}  // namespace tarnwel::sonos
