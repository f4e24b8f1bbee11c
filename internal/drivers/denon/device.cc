#include "internal/drivers/denon/device.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "internal/driver/kit/television.h"

namespace tarnwel::denon {
namespace {

using namespace std::chrono_literals;
namespace tv = driver::tv;
namespace type = hap::characteristic;

constexpr Duration commandTimeout = 8s;
constexpr Duration statusPeriod = 15s;
constexpr int64_t maxVolumeFromHome = 70;  // -10 dB: a slip of the finger spares ears and speakers

constexpr tv::KeyCode keys[] = {
    {tv::Key::Up, "MNCUP"},       {tv::Key::Down, "MNCDN"},        {tv::Key::Left, "MNCLT"},
    {tv::Key::Right, "MNCRT"},    {tv::Key::Select, "MNENT"},      {tv::Key::Back, "MNRTN"},
    {tv::Key::PlayPause, "NS9A"}, {tv::Key::Information, "MNINF"},
};

constexpr hap::TextMaker fixedName{.Type = type::ConfiguredName, .Perms = hap::ReadNotify};
constexpr hap::EnumMaker isConfigured{.Type = type::IsConfigured, .Initial = 1};
constexpr hap::EnumMaker visibility{.Type = type::CurrentVisibilityState, .Initial = tv::Shown};
constexpr hap::NumberMaker remoteKey{.Type = type::RemoteKey, .Perms = hap::Write};
constexpr hap::NumberMaker volumeSelector{.Type = type::VolumeSelector, .Perms = hap::Write};
constexpr hap::PercentMaker volumeLevel{
    .Type = type::Volume, .Format = hap::ValueFormat::Uint8, .Perms = hap::ReadWriteNotify};

// Of a code that was written twice the first counts: both would get the same ids.
std::vector<Input> inputsOf(const Account& account) {
    std::vector<Input> inputs;
    for (const auto& input : account.Inputs) {
        if (std::ranges::count(inputs, input.Code, &Input::Code) == 0) inputs.push_back(input);
    }
    if (!inputs.empty()) return inputs;
    return {{"SAT/CBL", "Cable"},      {"DVD", "DVD"},     {"BD", "Blu-ray"},  {"GAME", "Game"},
            {"MPLAY", "Media Player"}, {"TV", "TV Audio"}, {"AUX1", "AUX"},    {"CD", "CD"},
            {"TUNER", "Tuner"},        {"NET", "Network"}, {"BT", "Bluetooth"}};
}

int sourceType(const Input& input) {
    constexpr std::string_view streamed[] = {"BT", "NET", "USB", "SERVER", "SPOTIFY", "USB/IPOD"};
    const auto code = UpperCase(input.Code);
    if (code == "TUNER") return tv::TunerInput;
    return std::ranges::count(streamed, code) > 0 ? tv::ApplicationInput : tv::HdmiInput;
}

hap::ServicePtr newInputSource(const Input& input, size_t number) {
    return hap::NewService(
        hap::service::InputSource,
        {hap::Name(input.Name), fixedName(input.Name), tv::InputSourceType(sourceType(input)),
         isConfigured(), visibility(), tv::Identifier(number)});
}

std::string volumeCommand(int64_t percent) {
    const auto step = std::clamp<int64_t>(percent, 0, 100) * MaxVolume / 100;
    return Format("MV{:02}", std::min(step, maxVolumeFromHome));
}

}  // namespace

Device::Device(Context life, const driver::Home& home, Account saved)
    : life(std::move(life)),
      logf(home.Logf),
      account(std::move(saved)),
      inputs(inputsOf(account)),
      client(account.Host, home.NewClient(Client::WebOptions())) {}

Result<hap::AccessoryPtr> Device::Build(hap::IDSource& ids) {
    const auto brand = account.BrandOrDenon();
    const auto model = account.Model.empty() ? "AV Receiver" : account.Model;
    const auto name = account.Name.empty() ? brand + " " + model : account.Name;
    hap::Builder builder(
        ids, account.DeviceKey(),
        {.Name = name, .Manufacturer = brand, .Model = model, .Serial = account.ID});
    builder.Reserve("info");  // unused, but the ids that homes know come after it

    const auto television = builder.Add("tv", newTelevision(name));
    television->Primary = true;
    television->Linked.push_back(builder.Add("speaker", newSpeaker()));
    for (size_t i = 0; i < inputs.size(); i++) {
        television->Linked.push_back(
            builder.Add("input:" + inputs[i].Code, newInputSource(inputs[i], i + 1)));
    }
    return builder.Build();
}

hap::ServicePtr Device::newTelevision(const std::string& name) {
    active = tv::OnWrite(tv::Active(),
                         [this](int64_t on) { return send(on == 1 ? "PWON" : "PWSTANDBY"); });
    activeInput = tv::OnWrite(tv::ActiveIdentifier(1),
                              [this](int64_t number) { return selectInput(number); });
    activeInput->Min = 1;
    activeInput->Max = static_cast<double>(inputs.size());
    activeInput->Step = 1;
    const auto remote = tv::OnKey(remoteKey({0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 15}), keys,
                                  [this](std::string_view code) { return send(code); });
    return hap::NewService(hap::service::Television, {active, activeInput, fixedName(name),
                                                      tv::SleepDiscoveryMode(), remote});
}

hap::ServicePtr Device::newSpeaker() {
    mute = tv::OnWrite(hap::Mute(), [this](int64_t on) { return send(on ? "MUON" : "MUOFF"); });
    volume = tv::OnWrite(volumeLevel(),
                         [this](int64_t percent) { return send(volumeCommand(percent)); });
    const auto buttons =
        tv::OnWrite(volumeSelector({tv::VolumeUp, tv::VolumeDown}),
                    [this](int64_t way) { return send(way == tv::VolumeUp ? "MVUP" : "MVDOWN"); });
    return hap::NewService(hap::service::TelevisionSpeaker,
                           {mute, tv::Unbounded(type::Active, hap::ReadNotify, 1),
                            tv::VolumeControlType(tv::AbsoluteVolume), buttons, volume});
}

Result<void> Device::selectInput(int64_t number) {
    if (number < 1 || std::cmp_greater(number, inputs.size())) {
        return Error(Format("denon: no input {}", number));
    }
    return send("SI" + inputs[static_cast<size_t>(number - 1)].Code);
}

Result<void> Device::send(std::string_view command) {
    writesBegun++;
    auto sent = client.Send(Scope(life, commandTimeout), command);
    writesEnded++;
    if (!sent) logf(Format("denon: {}: {}", command, sent.error()));
    return sent;
}

void Device::Run(const Context& context, const driver::Report& report) {
    do {
        // A refusal isn't worth a line: the port takes one client, and that may be another.
        if (const auto connection = client.Connect(context)) {
            report({});
            const auto why = follow(context, *connection);
            if (context.Ended()) return;
            logf(Format("denon: control port: {}", why));
        }

        const uint64_t ended = writesEnded;
        const auto status = client.Status(context);
        if (context.Ended()) return;
        // A write may have overtaken this; then the next one shows it.
        if (status && writesBegun == ended) {
            state = *status;
            show();
        }
        report(status ? Result<void>() : status.error());
    } while (Sleep(context, statusPeriod));
}

Error Device::follow(const Context& context, const Client::Connection& connection) {
    // A question that fails has closed the connection, which the reading then finds.
    for (const auto* question : {"PW?", "SI?", "MV?", "MU?"}) (void)client.Send(context, question);
    auto why = Lines(context, *connection, [this](std::string_view line) {
        if (state.Apply(line)) show();
    });
    client.Drop(connection);
    return why;
}

void Device::show() const {
    tv::Show(*active, state.Power ? 1 : 0);
    tv::Show(*mute, state.Mute);
    tv::Show(*volume, std::min(state.Volume * 100 / MaxVolume, 100));
    for (size_t i = 0; i < inputs.size(); i++) {
        if (SameIgnoringCase(inputs[i].Code, state.Input)) tv::Show(*activeInput, i + 1);
    }
}

}  // namespace tarnwel::denon
