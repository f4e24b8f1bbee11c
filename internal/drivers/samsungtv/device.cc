#include "internal/drivers/samsungtv/device.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "internal/driver/kit/identity.h"
#include "platform/net/neighbors.h"

namespace tarnwel::samsungtv {
namespace {

using namespace std::chrono_literals;
namespace tv = driver::tv;
namespace type = hap::characteristic;

constexpr Duration pollPeriod = 30s;
constexpr Duration settleTime = 2s;  // from a change to the next poll
constexpr Duration holdToTurnOff = 3s;
constexpr std::string_view powerKey = "KEY_POWER";

// Home gets the keys in this order; a different order would make it read the accessory again.
constexpr tv::KeyCode keys[] = {
    {tv::Key::Rewind, "KEY_REWIND"},
    {tv::Key::FastForward, "KEY_FF"},
    {tv::Key::Up, "KEY_UP"},
    {tv::Key::Down, "KEY_DOWN"},
    {tv::Key::Left, "KEY_LEFT"},
    {tv::Key::Right, "KEY_RIGHT"},
    {tv::Key::Select, "KEY_ENTER"},
    {tv::Key::Back, "KEY_RETURN"},
    {tv::Key::Exit, "KEY_EXIT"},
    {tv::Key::PlayPause, "KEY_PLAY"},
    {tv::Key::Information, "KEY_INFO"},
};

constexpr hap::EnumMaker remoteKey{.Type = type::RemoteKey, .Perms = hap::Write, .Max = 16};
constexpr hap::EnumMaker volumeSelector{.Type = type::VolumeSelector, .Perms = hap::Write};
constexpr hap::EnumMaker visibility{
    .Type = type::CurrentVisibilityState, .Max = 3, .Initial = tv::Shown};

std::vector<int64_t> knownKeys() {
    std::vector<int64_t> values;
    for (const auto& row : keys) values.push_back(static_cast<int64_t>(row.Key));
    return values;
}

hap::ServicePtr newInputSource() {
    return hap::NewService(
        hap::service::InputSource,
        {hap::Name("TV"), tv::Identifier(1), hap::ConfiguredName("TV"), hap::IsConfigured(),
         tv::InputSourceType(tv::TunerInput), visibility()});
}

}  // namespace

Device::Device(Context life, const driver::World& world, Account checked,
               std::function<std::string(std::string_view)> neighborMAC)
    : life(std::move(life)),
      world(world),
      account(std::move(checked)),
      access(world, Accounts, account, &Account::Key),
      neighborMAC(std::move(neighborMAC)),
      web(world.NewClient(WebOptions())),
      remote(access),
      poller(this->life.Time(), pollPeriod, settleTime),
      power(this->life, poller, hap::Active(),
            {.Wake = [this] { return wake(); },
             .TurnOff = [this] { return turnOff(); },
             .PressPower = [this] { return press(powerKey); }}) {}

Result<hap::AccessoryPtr> Device::Build(hap::IDSource& ids) {
    hap::Builder builder(ids, "samsungtv:" + account.Key(),
                         {.Name = account.Label(),
                          .Manufacturer = "Samsung",
                          .Model = "Tizen TV",
                          .Serial = UpperCase(account.MAC),
                          .Firmware = "1.0"});
    const auto television = builder.Add("tv", newTelevision());
    television->Primary = true;
    television->Linked.push_back(builder.Add("input", newInputSource()));
    television->Linked.push_back(builder.Add("speaker", newSpeaker()));
    TRY(accessory, builder.Build());
    return accessory;
}

hap::ServicePtr Device::newTelevision() {
    const auto input =
        tv::OnWrite(tv::ActiveIdentifier(1), [this](int64_t) { return press("KEY_TV"); });
    const auto buttons = tv::OnKey(remoteKey(knownKeys()), keys,
                                   [this](std::string_view key) { return press(key); });
    return hap::NewService(hap::service::Television,
                           {power.Char, input, hap::ConfiguredName(account.Label()),
                            tv::SleepDiscoveryMode(), buttons});
}

hap::ServicePtr Device::newSpeaker() {
    const auto mute = tv::OnWrite(hap::Mute(), [this](int64_t) { return press("KEY_MUTE"); });
    const auto buttons = tv::OnWrite(volumeSelector(), [this](int64_t way) {
        return press(way == tv::VolumeDown ? "KEY_VOLDOWN" : "KEY_VOLUP");
    });
    const auto speakerActive = hap::Active();
    speakerActive->Update(1);
    return hap::NewService(
        hap::service::TelevisionSpeaker,
        {mute, speakerActive, tv::VolumeControlType(tv::RelativeVolume), buttons});
}

Result<void> Device::wake() {
    auto sent = tv::Wake(access.Latest());
    if (!sent) world.Logf("samsungtv {}: samsungtv: wake: {}", account.Label(), sent.error());
    return sent;
}

// The power key toggles, so it would wake a TV in standby.
Result<bool> Device::turnOff() {
    const auto status = readStatus(life);
    if (!status && Is(status.error(), driver::ErrStranger)) return status.error();
    if (!status || !status->On) return false;
    TRY(press(powerKey, status->IsFrame ? holdToTurnOff : Duration()));
    remote.HangUp(life);
    return true;
}

// After a power cut two TVs may have swapped their addresses. A TV on a cable still reports the
// hardware address of its Wi-Fi, and may be saved with both.
Result<Status> Device::readStatus(const Context& context) {
    const auto to = access.Latest();
    const std::string ip(Trim(to.IP));
    const auto mac = net::MAC(Trim(to.MAC));
    TRY(auto status, ReadStatus(context, *web, ip));
    const auto found = status.MAC == mac ? "" : neighborMAC(ip);
    const auto same = driver::CheckIdentity(mac, found);
    if (same) return status;
    const auto saved = Accounts.Load(world).value_or(std::vector<Account>());
    const bool isAnother = std::ranges::any_of(saved, [&](const Account& other) {
        return Trim(other.IP) != ip && net::MAC(Trim(other.MAC)) == found;
    });
    if (isAnother) return same.error();
    return status;
}

Result<bool> Device::isOn(const Context& context) {
    TRY(const auto status, readStatus(context));
    return status.On;
}

Result<void> Device::press(std::string_view key, Duration holding) {
    if (const auto pressed = remote.Press(life, key, holding); !pressed) {
        world.Logf("samsungtv {}: {}: {}", account.Label(), key, pressed.error());
        return Wrap("samsungtv", pressed.error());
    }
    poller.Wake();
    return {};
}

void Device::Run(const Context& context, const driver::Report& report) {
    accessory->Answered();  // a TV that is off is silent, and there all the same
    poller.Run(context, {}, [&](const Context& polling) -> Result<void> {
        const auto on = isOn(polling);
        if (polling.Ended()) return polling.Cause();
        const bool isStranger = !on && Is(on.error(), driver::ErrStranger);
        if (!isStranger) power.Answer(on);
        if (on || isStranger) report(on ? Result<void>() : on.error());
        return {};
    });
}

}  // namespace tarnwel::samsungtv
