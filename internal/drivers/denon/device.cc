/*
 * Presents one receiver to Home as a television with a speaker and inputs, and keeps both sides in
 * step. Writes from Home end in send, which checks who answers at the address before the client
 * passes the command on. In the other direction, Run follows the control port while it talks and
 * asks for the status when it doesn't, and show turns either kind of news into Home's values. Both
 * directions share the time of the next identity check, the console's known name and the last
 * percentage written.
 */
#include "internal/drivers/denon/device.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "base/wait.h"
#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/television.h"

namespace tarnwel::denon {
namespace {

using namespace std::chrono_literals;
namespace tv = driver::tv;
namespace type = hap::characteristic;

constexpr Duration commandTimeout = 8s;
// Also the time until a receiver that hides its MAC is asked for it again.
constexpr Duration statusPeriod = 15s;
constexpr Duration answerTime = 5s;    // of a control port that works
// Short enough that a command, which shares its limit with this check, keeps about six of its
// eight seconds.
constexpr Duration identityTime = 2s;  // for a receiver's answer to who it is
// Of 98, which is -10 dB: a slip of the finger spares ears and speakers.
constexpr int64_t maxVolumeFromHome = 70;
// What receivers call their console. Those since 2023 don't know the first.
constexpr const char* consoles[] = {"GAME", "GAME1"};
constexpr Duration untilNewName = 2s;  // by then, the others have told that they took the first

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

// If a code is listed twice, the first counts: both would get the same ids.
std::vector<Input> inputsOf(const Account& account) {
    std::vector<Input> inputs;
    for (const auto& input : account.Inputs) {
        if (std::ranges::count(inputs, input.Code, &Input::Code) == 0) inputs.push_back(input);
    }
    // An input's place in the list is its number in Home: "SAT/CBL" is 1 and "GAME" is 4. A new
    // order would change what each number selects.
    if (!inputs.empty()) return inputs;
    return {{"SAT/CBL", "Cable"},      {"DVD", "DVD"},     {"BD", "Blu-ray"},  {"GAME", "Game"},
            {"MPLAY", "Media Player"}, {"TV", "TV Audio"}, {"AUX1", "AUX"},    {"CD", "CD"},
            {"TUNER", "Tuner"},        {"NET", "Network"}, {"BT", "Bluetooth"}};
}

int sourceType(const Input& input) {
    constexpr std::string_view streamed[] = {"BT", "NET", "USB", "SERVER", "SPOTIFY", "USB/IPOD"};
    const auto code = UpperCase(input.Code);
    if (code == "TUNER") return tv::TunerInput;
    // A code that isn't listed counts as HDMI, whether it is "BD" or one written by hand.
    return std::ranges::count(streamed, code) > 0 ? tv::ApplicationInput : tv::HdmiInput;
}

hap::ServicePtr newInputSource(const Input& input, size_t number) {
    return hap::NewService(
        hap::service::InputSource,
        {hap::Name(input.Name), fixedName(input.Name), tv::InputSourceType(sourceType(input)),
         isConfigured(), visibility(), tv::Identifier(number)});
}

// Rounds down: 33 percent of 98 steps is 32. percentOf compares with this result, so both must
// round alike.
int64_t stepOf(int64_t percent, int maxVolume) {
    return std::clamp<int64_t>(percent, 0, 100) * maxVolume / 100;
}

}  // namespace

// The inputs and the client are built from the account member, as `saved` has been moved from by
// then. The account must therefore be declared before them. The callbacks hold `this`, so a device
// must stay where it was built.
Device::Device(const driver::Env& env, Account saved)
    : life(env.Ctx),
      logf(env.Logf),
      account(std::move(saved)),
      inputs(inputsOf(account)),
      client(account.Host, env.NewClient(Client::WebOptions())),
      controlPort(life.Time(), "denon: control port", logf),
      active(life.Time(), tv::Active(), driver::Hold::DevicePatience),
      activeInput(life.Time(), tv::ActiveIdentifier(1), driver::Hold::DevicePatience),
      mute(life.Time(), hap::Mute(), driver::Hold::DevicePatience),
      volume(life.Time(), volumeLevel(), driver::Hold::DevicePatience),
      newName(life, "denon input", [this](const Context& context) { tryNewName(context); }) {}

Result<hap::AccessoryPtr> Device::Build(hap::IDSource& ids) {
    const auto brand = account.BrandOrDenon();
    const auto model = account.Model.empty() ? "AV Receiver" : account.Model;
    const auto name = account.Name.empty() ? brand + " " + model : account.Name;
    hap::Builder builder(
        ids, account.DeviceKey(),
        {.Name = name, .Manufacturer = brand, .Model = model, .Serial = account.ID});
    builder.Reserve("info");  // unused, but homes know the ids that follow it

    const auto television = builder.Add("tv", newTelevision(name));
    television->Primary = true;
    television->Linked.push_back(builder.Add("speaker", newSpeaker()));
    // The service is keyed by the input's code, but identified to Home by its place, counted from
    // one. selectInput and numberOf translate between the two.
    for (size_t i = 0; i < inputs.size(); i++) {
        television->Linked.push_back(
            builder.Add("input:" + inputs[i].Code, newInputSource(inputs[i], i + 1)));
    }
    return builder.Build();
}

hap::ServicePtr Device::newTelevision(const std::string& name) {
    tv::OnWrite(active, [this](int64_t on) { return setPower(on == 1); });
    const auto input =
        tv::OnWrite(activeInput, [this](int64_t number) { return selectInput(number); });
    // Leaves out 0, which numberOf returns for a source that Home doesn't have.
    input->Min = 1;
    input->Max = static_cast<double>(inputs.size());
    input->Step = 1;
    const auto remote = tv::OnKey(remoteKey({0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 15}), keys,
                                  [this](std::string_view code) { return send(code); });
    return hap::NewService(hap::service::Television,
                           {active.Char, input, fixedName(name), tv::SleepDiscoveryMode(), remote});
}

hap::ServicePtr Device::newSpeaker() {
    tv::OnWrite(mute, [this](int64_t on) { return send(on ? "MUON" : "MUOFF"); });
    tv::OnWrite(volume.Char, [this](int64_t percent) { return setVolume(percent); });
    // These commands are relative. ParseLine finds no volume in "MVUP", so the client doesn't keep
    // it for repeating after a lost connection.
    const auto buttons =
        tv::OnWrite(volumeSelector({tv::VolumeUp, tv::VolumeDown}),
                    [this](int64_t way) { return send(way == tv::VolumeUp ? "MVUP" : "MVDOWN"); });
    return hap::NewService(hap::service::TelevisionSpeaker,
                           {mute.Char, tv::Unbounded(type::Active, hap::ReadNotify, 1),
                            tv::VolumeControlType(tv::AbsoluteVolume), buttons, volume.Char});
}

Result<void> Device::setPower(bool on) {
    TRY(identify(Scope(life, commandTimeout)));  // which shows its dialect, too
    // A receiver that reports one zone gets "PWON", one with two gets "ZMON". As long as nothing
    // is known, "ZMON" is tried.
    return send(client.Dialect().PowerCommand(on));
}

Result<void> Device::selectInput(int64_t number) {
    if (number < 1 || std::cmp_greater(number, inputs.size())) {
        return Errorf("denon: no input {}", number);
    }
    const auto& code = inputs[static_cast<size_t>(number - 1)].Code;
    if (!SameIgnoringCase(code, consoles[0])) return send("SI" + code);

    // Read once, because a report may set it while the command is under way. The same value must
    // decide which name is sent and whether a second try follows.
    const char* const known = console;
    TRY(send(Format("SI{}", known ? known : consoles[0])));
    // Starts only after the first name went out; a failed send has already returned.
    if (!known) newName.Set(untilNewName);
    return {};
}

// Sends the console's new name if Home still wants it, and the receiver has ignored the old one.
void Device::tryNewName(const Context& context) {
    const auto wanted = activeInput.Char->Value().WholeOr();
    // Within the wait, Home may have chosen another input, or a report may have shown the
    // console's name.
    if (console || !std::cmp_equal(wanted, numberOf(consoles[0]))) return;
    const auto status = client.Status(Scope(context, commandTimeout));
    // A whole status has all its fields set by stateOf, so they can be read unchecked here, unlike
    // those of a single line. A receiver that is off is left alone.
    if (!status || !*status->Power || SameIgnoringCase(*status->Input, consoles[0])) return;
    (void)send(Format("SI{}", consoles[1]));  // which logs a failure
}

// The receiver may report another percentage, since it has fewer steps and Home's range may be
// smaller.
Result<void> Device::setVolume(int64_t percent) {
    TRY(identify(Scope(life, commandTimeout)));  // which shows its dialect, too
    const auto dialect = client.Dialect();
    // Scales the limit to the model: 70 of 98 steps, or 71 of 100. On 98 steps, 80 percent would
    // be step 78 and becomes 70.
    const auto loudest = maxVolumeFromHome * dialect.MaxVolume / Dialect().MaxVolume;
    const auto step = std::min(stepOf(percent, dialect.MaxVolume), loudest);
    // Must precede percentOf, which then returns the written 33 for step 32. Had the limit cut the
    // step to 70, it would return 71 instead.
    writtenPercent = percent;
    return volume.Send(percentOf(step), [&] { return send(dialect.VolumeCommand(step)); });
}

Result<void> Device::send(std::string_view command) {
    const Scope limited(life, commandTimeout);
    auto sent = identify(limited);
    if (sent) sent = client.Send(limited, command);
    // A stranger at the address is left out, since identify has logged it once already.
    if (!sent && !Is(sent.error(), driver::ErrStranger)) {
        logf("denon: {}: {}", command, sent.error());
    }
    return sent;
}

void Device::Run(const Context& context, const driver::Report& report) {
    do {
        // A refusal isn't logged: the port takes one client, and another may have it.
        std::optional<Error> lost;
        if (identify(context)) {
            const auto connection = client.Connect(context);
            if (connection) lost = follow(context, *connection, report);
        }
        // Runs after each connection, too: it tells whether the receiver is still there, and
        // brings Home up to date without the control port.
        const auto outcome = poll(context);
        if (context.Ended()) return;
        // The port is blamed only if the web server still answers. Otherwise the whole receiver is
        // away, which the report says.
        if (lost && outcome) controlPort.Failed(*lost);
        report(outcome);
    } while (Sleep(context, statusPeriod));
}

// Returns why the connection has ended, or nothing if the port was silent: then it is busy with
// another client, or unused.
std::optional<Error> Device::follow(const Context& context, const Client::Connection& connection,
                                    const driver::Report& report) {
    // "ZM?" must stay before "PW?": Dialect::Learn takes a "PW" answer that comes first as a sign
    // that "ZM" is unknown.
    for (const auto* question : {"ZM?", "PW?", "SI?", "MV?", "MU?"}) {
        if (!client.Ask(context, connection, question)) break;  // the read fails with the reason
    }

    // Limits the wait for the first line that tells something. After that the limit is cleared, as
    // a receiver may be quiet for hours.
    Scope answering(context, answerTime);
    bool heard = false;
    const auto why = Lines(answering, *connection, [&](std::string_view line) {
        const auto told = client.Understand(context, line);
        if (!told) return;
        answering.ClearLimit();
        // Costs nothing while the last check holds. Closing the connection ends the read loop, so
        // a stranger's lines never reach Home.
        if (!identify(context)) return connection->Close();
        // Commands use this connection from here on, so it must come after the identity check.
        client.Heard(connection);
        show(*told, &driver::Hold::Report);
        if (std::exchange(heard, true)) return;
        controlPort.Well();
        report({});
    });
    client.Drop(connection);
    // Whoever answers at the address next may be another device.
    identifyAt = MonoTime::min();
    if (!heard || context.Ended()) return std::nullopt;
    const Scope limited(context, commandTimeout);
    // Lost commands are repeated only to the same receiver. They go out through the web server, as
    // the connection was dropped above.
    const auto repeated = identify(limited) ? client.Repeat(limited) : Result<void>();
    if (!repeated) logf("denon: a command was lost: {}", repeated.error());
    return why;
}

Result<void> Device::poll(const Context& context) {
    TRY(identify(context));
    // Comes before the request, whose answer show hands over with Hold::Answer. Lines from the
    // control port come as Hold::Report.
    for (auto* value : {&active, &activeInput, &mute, &volume}) value->Ask();
    const auto status = client.Status(context);
    if (!status) {
        identifyAt = MonoTime::min();
        return status.error();
    }
    show(*status, &driver::Hold::Answer);
    return {};
}

// Fails when another receiver answers at the address. One that doesn't report its identity may be
// the right one, and is asked again soon.
Result<void> Device::identify(const Context& context) {
    const auto now = context.Time().Now().Mono;
    if (now < identifyAt.load()) return {};
    const auto info = client.Probe(Scope(context, identityTime));
    // A failed probe counts as a receiver that doesn't say who it is, not as an error of its own.
    const auto said = info ? info->MAC : "";
    const auto same = driver::CheckIdentity(account.MAC, said);
    const bool askAgain = said.empty() && !account.MAC.empty();
    // A stranger is checked again at the next call, and a missing MAC after 15 seconds if one is
    // saved. Otherwise the result holds until a connection ends or a status request fails, both of
    // which reset the time.
    identifyAt = !same ? MonoTime::min() : askAgain ? now + statusPeriod : MonoTime::max();
    if (same) {
        // Lets the next stranger be logged again.
        strangerLogged = false;
        return {};
    }
    if (!strangerLogged.exchange(true)) logf("denon: {}: {}", account.Label(), same.error());
    return same;
}

void Device::show(const State& told, void (driver::Hold::*tell)(const hap::Value&)) {
    if (told.Power) (active.*tell)(*told.Power ? 1 : 0);
    if (told.Mute) (mute.*tell)(*told.Mute);
    if (told.Volume) (volume.*tell)(percentOf(*told.Volume));
    if (!told.Input) return;
    // Remembers which name this receiver uses, so that selectInput sends the right one at once.
    for (const auto* code : consoles) {
        if (SameIgnoringCase(code, *told.Input)) console = code;
    }
    // A source that Home doesn't list leaves the selected input as it was.
    if (const auto number = numberOf(*told.Input)) (activeInput.*tell)(number);
}

// The input with this code; 0 if Home has none.
size_t Device::numberOf(std::string_view code) const {
    for (size_t i = 0; i < inputs.size(); i++) {
        if (SameIgnoringCase(inputs[i].Code, code)) return i + 1;
    }
    // Home has one console under either name: "GAME1" gets the number of "GAME" unless it is
    // listed itself. The inner call asks for the first name, so it can't recurse further.
    return SameIgnoringCase(code, consoles[1]) ? numberOf(consoles[0]) : 0;
}

// Several percentages share a step: Home sees the one that it wrote.
int Device::percentOf(int64_t step) const {
    const auto maxVolume = client.Dialect().MaxVolume;
    const int64_t written = writtenPercent;
    if (stepOf(written, maxVolume) == step) return static_cast<int>(written);
    // The cap is needed because a report may exceed the assumed scale: step 100 of 98 would be 102
    // percent. The division is sound, as the client only takes over a maximum above zero.
    return static_cast<int>(std::min<int64_t>(step * 100 / maxVolume, 100));
}

}  // namespace tarnwel::denon
