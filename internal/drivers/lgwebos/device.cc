/*
 * Shows one saved TV in Home as a television with a speaker and HDMI inputs. Writes from Home
 * become requests to the client, while Run polls the TV for its power and, if it is on, for its
 * input and sound. Build must come before Run, which uses the accessory made there. The poll also
 * notes whether the TV is silent or refuses us, which turnOff and log rely on.
 */
#include "internal/drivers/lgwebos/device.h"

#include <utility>

#include "base/text.h"

namespace tarnwel::lgwebos {
namespace {

using namespace std::chrono_literals;
using json::Value;
namespace tv = driver::tv;
namespace type = hap::characteristic;

constexpr Duration pollPeriod = 30s;
constexpr Duration settleTime = 2s;     // from a change to the next poll
constexpr Duration writeTimeout = 10s;  // a phone waits no longer

struct input {
    std::string id;
    std::string label;
    std::string app;  // the app in the foreground while the input shows
};

constexpr size_t inputCount = 4;

// Number 2 gives "HDMI_2" for requests, "HDMI 2" for Home and "com.webos.app.hdmi2" to compare
// with the foreground app. Numbers start at 1.
input inputAt(size_t number) {
    return {Format("HDMI_{}", number), Format("HDMI {}", number),
            Format("com.webos.app.hdmi{}", number)};
}

constexpr tv::KeyCode keys[] = {
    {tv::Key::Rewind, "REWIND"},
    {tv::Key::FastForward, "FASTFORWARD"},
    {tv::Key::NextTrack, "FASTFORWARD"},
    {tv::Key::PreviousTrack, "REWIND"},
    {tv::Key::Up, "UP"},
    {tv::Key::Down, "DOWN"},
    {tv::Key::Left, "LEFT"},
    {tv::Key::Right, "RIGHT"},
    {tv::Key::Select, "ENTER"},
    {tv::Key::Back, "BACK"},
    {tv::Key::Exit, "EXIT"},
    {tv::Key::PlayPause, "PLAY"},
    {tv::Key::Information, "INFO"},
};

// The TV may be on, but refuses us until it is added again.
bool isRefusal(const Error& error) {
    return Is(error, ErrNotPaired) || Is(error, ErrNotAccepted) || Is(error, ErrPairingRefused) ||
           Is(error, ErrCertificateChanged) || Is(error, ErrNotEncrypted);
}

// The identifier is the input's number, which is also the value that activeInput takes.
hap::ServicePtr newInputSource(size_t number) {
    const auto label = inputAt(number).label;
    return hap::NewService(
        hap::service::InputSource,
        {hap::Name(label), hap::ConfiguredName(label), tv::Identifier(number),
         tv::Unbounded(type::InputSourceType, hap::ReadNotify, tv::HdmiInput), hap::IsConfigured(),
         tv::Unbounded(type::CurrentVisibilityState, hap::ReadNotify, tv::Shown)});
}

}  // namespace

// The callbacks made here and in the services hold this, so a Device must stay at its address
// while they can run.
Device::Device(const driver::Env& env, Account saved)
    : life(env.Ctx),
      logf(env.Logf),
      account(std::move(saved)),
      access(env, Accounts, account, &Account::Key),
      client(access),
      poller(life.Time(), pollPeriod, settleTime),
      power(life, poller, tv::Active(),
            {.Wake = [this] { return turnOn(); }, .TurnOff = [this] { return turnOff(); }}),
      activeInput(life.Time(), tv::ActiveIdentifier(0), driver::Hold::DevicePatience),
      mute(life.Time(), hap::Mute(), driver::Hold::DevicePatience),
      volume(life.Time(), hap::Volume(), driver::Hold::DevicePatience) {}

Result<hap::AccessoryPtr> Device::Build(hap::IDSource& ids) {
    const auto name = account.NameOr("LG TV");
    hap::Builder builder(ids, "lgwebos:" + account.ID,
                         {.Name = name,
                          .Manufacturer = "LG Electronics",
                          .Model = "webOS TV",
                          .Serial = account.ID});
    const auto television = builder.Add("television", newTelevision(name));
    television->Primary = true;
    television->Linked.push_back(builder.Add("speaker", newSpeaker()));
    for (size_t number = 1; number <= inputCount; number++) {
        television->Linked.push_back(
            builder.Add("input:" + inputAt(number).id, newInputSource(number)));
    }
    TRY(accessory, builder.Build());
    return accessory;
}

hap::ServicePtr Device::newTelevision(const std::string& name) {
    const auto input =
        tv::OnWrite(activeInput, [this](int64_t number) { return selectInput(number); });
    const auto remote = tv::OnKey(tv::Unbounded(type::RemoteKey, hap::Write), keys,
                                  [this](std::string_view button) { return press(button); });
    // Whatever value Home writes, the MENU button is pressed.
    const auto settings = tv::OnWrite(tv::Unbounded(type::PowerModeSelection, hap::Write),
                                      [this](int64_t) { return press("MENU"); });
    return hap::NewService(
        hap::service::Television,
        {power.Char, input, hap::ConfiguredName(name),
         tv::Unbounded(type::SleepDiscoveryMode, hap::ReadNotify, tv::AlwaysDiscoverable), remote,
         settings});
}

hap::ServicePtr Device::newSpeaker() {
    tv::OnWrite(mute, [this](int64_t on) {
        return relay(uri::SetMute, Value::Object({{"mute", on == 1}}));
    });
    tv::OnWrite(volume, [this](int64_t level) {
        return relay(uri::SetVolume, Value::Object({{"volume", level}}));
    });
    const auto buttons =
        tv::OnWrite(tv::Unbounded(type::VolumeSelector, hap::Write), [this](int64_t way) {
            // Any value but VolumeUp lowers the volume.
            return relay(way == tv::VolumeUp ? uri::VolumeUp : uri::VolumeDown);
        });
    const auto speakerActive = tv::Active();
    // Set once here; polling doesn't change it, even while the TV is off.
    speakerActive->Update(1);
    return hap::NewService(
        hap::service::TelevisionSpeaker,
        {mute.Char, speakerActive, volume.Char,
         tv::Unbounded(type::VolumeControlType, hap::ReadNotify, tv::AbsoluteVolume), buttons});
}

Result<void> Device::turnOn() {
    // The latest saved access is used, since the MAC may have been learnt or typed again after
    // this device was made.
    const auto to = access.Latest();
    if (to.MAC.empty()) {
        logf("lgwebos: no MAC address saved, so the TV can't be turned on");
        return {};
    }
    return tv::Wake(to);
}

// A TV that was silent isn't told, since a phone would wait for nothing.
Result<bool> Device::turnOff() {
    if (isSilent) return false;
    auto done = TurnOff(Scope(life, writeTimeout), client);
    if (done) return done;
    // A TV that gives no answer is treated like one that was off already. Only a refusal is
    // returned as an error, because the TV may then still be on.
    if (!Is(done.error(), ErrRefused) && !isRefusal(done.error())) return false;
    log(done.error());
    return done;
}

Result<void> Device::selectInput(int64_t number) {
    // Zero, the value before any input is known, and numbers above 4 are ignored without an error.
    if (number < 1 || std::cmp_greater(number, inputCount)) return {};
    return relay(uri::SwitchInput,
                 Value::Object({{"inputId", inputAt(static_cast<size_t>(number)).id}}));
}

Result<void> Device::press(std::string_view button) {
    return client.Button(Scope(life, writeTimeout), button);
}

Result<void> Device::relay(std::string_view uri, const Value& payload) {
    const auto reply = client.Request(Scope(life, writeTimeout), uri, payload);
    // Polls soon after a failure too, so that Home gets back to what the TV really shows.
    poller.Wake();
    if (reply) return {};
    log(reply.error());
    return reply.error();
}

void Device::Run(const Context& context, const driver::Report& report) {
    accessory->Answered();  // a TV that is off is silent, and there all the same
    poller.Run(context, {}, [&](const Context& polling) -> Result<void> {
        const auto answered = poll(polling);
        // An attempt cut short by the end of polling says nothing about the TV, so it isn't
        // reported.
        if (polling.Ended()) return polling.Cause();
        if (!answered) report(answered.error());
        // True clears the last report, also for a TV in standby, since it has answered. False
        // means a silent TV and leaves the last report as it was.
        if (answered.value_or(false)) report({});
        return {};
    });
    client.Close(context);
}

// False if the TV doesn't answer: it may be off or unreachable.
Result<bool> Device::poll(const Context& context) {
    const auto on = IsOn(context, client);
    if (context.Ended()) return context.Cause();
    isSilent = !on && !isRefusal(on.error());
    // Silence leaves the flag alone, so a refusal that was known before the TV went quiet isn't
    // logged again by the next write.
    if (!isSilent) isRefused = !on;
    // A refusal doesn't tell whether the TV is on, so it returns before power gets an answer.
    if (!on && !isSilent) return on.error();
    power.Answer(on);
    // A TV in standby gives true here because it answered, and a silent one gives false. Neither
    // is asked for its input or sound.
    if (!on.value_or(false)) return on.has_value();

    showInput(context);
    const auto sound = showSound(context);
    // Only errors that come from a TV that still answers are passed on.
    if (!sound && (Is(sound.error(), ErrRefused) || Is(sound.error(), ErrNoSound))) {
        return sound.error();
    }
    return true;  // a TV that has just stopped answering is turning off
}

// While the foreground app is no input, the last input stays.
void Device::showInput(const Context& context) {
    activeInput.Ask();
    // A failed request gives an empty name, which matches no input.
    const auto app = ForegroundApp(context, client).value_or("");
    for (size_t number = 1; number <= inputCount; number++) {
        if (inputAt(number).app == app) show(activeInput, number);
    }
}

Result<void> Device::showSound(const Context& context) {
    volume.Ask();
    mute.Ask();
    // If this fails, neither value is answered, and both stay as they are.
    TRY(const auto sound, ReadSound(context, client));
    show(volume, sound.Volume);
    show(mute, sound.Muted);
    return {};
}

// The TV may still be at what Home has written, and is then asked again soon.
void Device::show(driver::Hold& held, const hap::Value& answer) {
    held.Answer(answer);
    // If Home has written 20 and the TV still says 15, the characteristic may stay at 20. The next
    // poll then comes after the settling time instead of the full period.
    if (held.Char->Value() != answer) poller.Wake();
}

void Device::log(const Error& error) {
    // The first refusal is logged and sets the flag, and those that follow are dropped until a
    // poll gets through. Other errors are logged each time.
    if (isRefusal(error) && isRefused.exchange(true)) return;
    logf("lgwebos: {}", error);
}

}  // namespace tarnwel::lgwebos
