#include "internal/drivers/lgwebos/device.h"

#include <utility>

#include "base/text.h"
#include "internal/driver/kit/television.h"
#include "internal/drivers/lgwebos/operations.h"

namespace tarnwel::lgwebos {
namespace {

using namespace std::chrono_literals;
using json::Value;
namespace tv = driver::tv;
namespace type = hap::characteristic;

constexpr Duration pollPeriod = 30s;
constexpr Duration settleTime = 2s;  // between a change and the poll that sees it

struct input {
    std::string id;
    std::string label;
    std::string app;  // which is in the foreground while the input shows
};

constexpr size_t inputCount = 4;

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

hap::ServicePtr newInputSource(size_t number) {
    const auto label = inputAt(number).label;
    return hap::NewService(
        hap::service::InputSource,
        {hap::Name(label), hap::ConfiguredName(label), tv::Identifier(number),
         tv::Unbounded(type::InputSourceType, hap::ReadNotify, tv::HdmiInput), hap::IsConfigured(),
         tv::Unbounded(type::CurrentVisibilityState, hap::ReadNotify, tv::Shown)});
}

}  // namespace

Device::Device(const Context& life, const driver::Home& home, Account saved)
    : life(life),
      logf(home.Logf),
      account(std::move(saved)),
      client(account.IP, account.Credentials,
             [this, home](const Credentials& news) {
                 if (const auto kept = SaveCredentials(home, account.ID, news); !kept) {
                     log(kept.error());
                 }
             }),
      poller(life.Time(), pollPeriod, settleTime) {}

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
    return builder.Build();
}

hap::ServicePtr Device::newTelevision(const std::string& name) {
    active = tv::OnWrite(tv::Active(),
                         [this](int64_t on) { return on == 1 ? turnOn() : relay(uri::TurnOff); });
    activeInput = tv::OnWrite(tv::ActiveIdentifier(0),
                              [this](int64_t number) { return selectInput(number); });
    const auto remote =
        tv::OnKey(tv::Unbounded(type::RemoteKey, hap::Write), keys,
                  [this](std::string_view button) { return client.Button(life, button); });
    const auto settings = tv::OnWrite(tv::Unbounded(type::PowerModeSelection, hap::Write),
                                      [this](int64_t) { return client.Button(life, "MENU"); });
    return hap::NewService(
        hap::service::Television,
        {active, activeInput, hap::ConfiguredName(name),
         tv::Unbounded(type::SleepDiscoveryMode, hap::ReadNotify, tv::AlwaysDiscoverable), remote,
         settings});
}

hap::ServicePtr Device::newSpeaker() {
    mute = tv::OnWrite(hap::Mute(), [this](int64_t on) {
        return relay(uri::SetMute, Value::Object({{"mute", on == 1}}));
    });
    volume = tv::OnWrite(hap::Volume(), [this](int64_t level) {
        return relay(uri::SetVolume, Value::Object({{"volume", level}}));
    });
    const auto buttons =
        tv::OnWrite(tv::Unbounded(type::VolumeSelector, hap::Write), [this](int64_t way) {
            return relay(way == tv::VolumeUp ? uri::VolumeUp : uri::VolumeDown);
        });
    const auto speakerActive = tv::Active();
    speakerActive->Update(1);
    return hap::NewService(
        hap::service::TelevisionSpeaker,
        {mute, speakerActive, volume,
         tv::Unbounded(type::VolumeControlType, hap::ReadNotify, tv::AbsoluteVolume), buttons});
}

Result<void> Device::turnOn() {
    if (account.MAC.empty()) {
        logf("lgwebos: no MAC address saved, so the TV can't be turned on");
        return {};
    }
    auto sent = Wake(account.IP, account.MAC);
    poller.Wake();
    return sent;
}

Result<void> Device::selectInput(int64_t number) {
    if (number < 1 || std::cmp_greater(number, inputCount)) return {};
    return relay(uri::SwitchInput,
                 Value::Object({{"inputId", inputAt(static_cast<size_t>(number)).id}}));
}

Result<void> Device::relay(std::string_view uri, const Value& payload) {
    const auto reply = client.Request(life, uri, payload);
    poller.Wake();
    if (reply) return {};
    log(reply.error());
    return reply.error();
}

void Device::Run(const Context& context, const driver::Report& report) {
    poller.Run(context, report, [this](const Context& polling) { return poll(polling); });
    client.Close();
}

Result<void> Device::poll(const Context& context) {
    const auto on = IsOn(context, client);
    if (context.Ended()) return context.Cause();
    if (on) {
        mismatchLogged = false;
    } else if (Is(on.error(), ErrNotPaired)) {
        return on.error();
    } else if (Is(on.error(), ErrCertificateChanged)) {
        log(on.error());
        return on.error();
    }
    tv::Show(*active, on.value_or(false) ? 1 : 0);
    if (!on.value_or(false)) return {};

    showInput(context);
    TRY(const auto sound, ReadSound(context, client));
    tv::Show(*volume, sound.Volume);
    tv::Show(*mute, sound.Muted);
    return {};
}

// While an app shows that is no input, the last input stays.
void Device::showInput(const Context& context) {
    const auto app = ForegroundApp(context, client).value_or("");
    for (size_t number = 1; number <= inputCount; number++) {
        if (inputAt(number).app == app) tv::Show(*activeInput, number);
    }
}

void Device::log(const Error& error) {
    if (Is(error, ErrCertificateChanged) && mismatchLogged.exchange(true)) return;
    logf(Format("lgwebos: {}", error));
}

}  // namespace tarnwel::lgwebos
