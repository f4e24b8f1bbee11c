/*
 * Builds the card that sets up a camera and answers its first forms. Submit makes a new wizardStep
 * for each posted form: number 0 goes to start, which checks what was typed and fills the carried
 * state, and later ones go to resume, which picks the step by the state's "stage". While that is
 * "find", connect reads the boxes and either looks for the camera, sends the Wi-Fi over Bluetooth
 * or draws a new code. The last two leave the stage alone, so their forms come back to connect.
 */
#include "internal/drivers/reolink/wizard.h"

#include "base/join.h"
#include "base/plural.h"
#include "base/text.h"
#include "base/utf8.h"
#include "internal/drivers/reolink/alerts.h"
#include "internal/drivers/reolink/protocol/device.h"
#include "internal/drivers/reolink/udp/transport.h"
#include "platform/net/sweep.h"
#include "platform/net/udp.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
using cards::AddField;
using cards::Input;

constexpr size_t maxNameLength = 64;
// Short enough for the whole exchange to fit into one step of the page.
constexpr Duration bluetoothReplyWait = 30s;

// The URL needs an address of this computer that the camera can reach, so it is worked out for
// this camera at each call. If that fails, the error is returned before the camera is contacted.
Result<void> armHook(const Context& context, const Account& camera) {
    TRY(const auto helper, net::OwnAddressTo(camera.Access.Addr()));
    return ArmWebhook(context, NetDialer(camera), HookURL(helper, camera.Hook));
}

Result<bool> armMail(const Context& context, const Account& camera) {
    TRY(const auto helper, net::OwnAddressTo(camera.Access.Addr()));
    return ArmEmail(context, NetDialer(camera), {helper, camera.Mail, camera.Label()});
}

// Accepts a UID as copied from a label, such as "UID: 9527 0000 abcd efgh", or nothing.
Result<std::string> cleanUID(std::string_view typed) {
    // The example becomes "UID:95270000ABCDEFGH" and then, with both prefixes cut,
    // "95270000ABCDEFGH". The colon is cut separately, so "UID 9527..." works as well. Empty
    // input, or the bare word "UID:", gives an empty UID, which is valid and means that the camera
    // is searched for without one.
    auto uid = UpperCase(JoinTexts(Words(typed), ""));
    if (uid.starts_with("UID")) uid.erase(0, 3);
    if (uid.starts_with(':')) uid.erase(0, 1);
    if (uid.empty() || udp::CheckUID(uid)) return uid;
    return Error(
        "That doesn't look like the camera's UID: it's about 16 letters and digits, printed on the "
        "camera, usually under its QR code.");
}

// hasUID follows the UID typed in the first form, and hasCode tells whether the Wi-Fi could be put
// in a code. Keep the ending in step with connect, which searches by UID if there is one and looks
// over the network otherwise. The warning about sharing a picture belongs only to the texts that
// come with a code.
std::string connectPrompt(bool hasUID, bool hasCode) {
    constexpr std::string_view secret =
        "The code holds your Wi-Fi password: don't share a picture of it.";
    constexpr std::string_view skip = "If it already joined your Wi-Fi earlier, skip that.";
    constexpr std::string_view cable =
        "Now connect the camera to your home network. If it has a network socket, plug it into "
        "your router with a cable and switch it on: the helper gives it your Wi-Fi itself.";
    constexpr std::string_view next = "Then press Continue and the helper looks for the camera";

    if (hasUID && hasCode) {
        return Format(
            "Switch the camera on. When it asks to scan a code, hold this one in front of its "
            "lens, about a hand's width away, until it says it connected. {} {} {} by its UID.",
            skip, secret, next);
    }
    if (hasUID) {
        return Format(
            "Switch the camera on and wait until it says it's ready to be set up. Your Wi-Fi name "
            "or password has letters a camera can't read from a code, so send it the Wi-Fi over "
            "Bluetooth below. {} {} by its UID.",
            skip, next);
    }
    if (hasCode) {
        return Format(
            "{} If it has no socket, switch it on and, when it asks to scan a code, hold this one "
            "in front of its lens until it says it connected. {} {}.",
            cable, secret, next);
    }
    return Format(
        "{} A camera with no socket can't read this Wi-Fi name or password from a code, so use a "
        "cable. {}.",
        cable, next);
}

// Both codeStep and sendBluetooth show this box, so either form leads on to the search. The
// option's value must stay "yes", which is what ticked compares with.
AddField readyField() {
    return {.Name = "ready",
            .Label = "Is the camera connected?",
            .Type = Input::Checks,
            .Options = {{"yes", "It's plugged in and switched on, or it said it connected"}}};
}

AddField digitsField(const std::string& digits) {
    return {.Name = "last4",
            .Label = "The camera won't read the code?",
            .Help =
                "Some cameras need the 4 digits printed by themselves under the square code on "
                "their label. Most don't. If yours has them and won't connect, type them here, "
                "leave the box above unticked and press Continue for a new code.",
            .Value = digits,
            .Optional = true};
}

AddField bluetoothField() {
    return {.Name = "bt",
            .Label = "The camera doesn't scan codes?",
            .Help =
                "Some cameras, such as the Altas, only take the Wi-Fi over Bluetooth. Switch the "
                "camera on and keep it within a few metres of this computer, leave the box above "
                "unticked, tick this one and press Continue. It takes up to a minute.",
            .Type = Input::Checks,
            .Options = {{"yes", "Send it the Wi-Fi over Bluetooth instead"}},
            .Optional = true};
}

// start reads these fields by name. Mind two of them: "password" is that of the Wi-Fi, which the
// state keeps as "wifi", while "camera" is the camera's new password in both the form and the
// state.
std::vector<AddField> firstFields() {
    return {
        {.Name = "name",
         .Label = "Name in Home",
         .Help = "Front Door, say. Leave it empty to use the camera's model.",
         .Optional = true},
        {.Name = "ssid", .Label = "Wi-Fi name"},
        {.Name = "password", .Label = "Wi-Fi password", .Type = Input::Password, .Optional = true},
        {.Name = "uid",
         .Label = "The camera's UID",
         .Help = "Needed for a battery camera, or any camera with no network socket. The UID is "
                 "printed on the camera, usually under its QR code, after the letters UID: about "
                 "16 letters and digits.",
         .Optional = true},
        {.Name = "camera",
         .Label = "A new password for the camera",
         .Help = "8 to 31 letters, numbers or symbols. The helper keeps it to show the camera in "
                 "Home. Write it down too: the Reolink app asks for it.",
         .Type = Input::Password},
    };
}

std::string statusOf(const driver::World& world) {
    std::string text =
        "Only for a camera fresh from the box, or one reset with its reset button. A camera that "
        "already has a password is left alone. Doing it again on a camera this set up only gives "
        "it the Wi-Fi again.";
    const auto saved = Accounts.Load(world);
    // A list that can't be read counts as an empty one here, so the card still shows its advice.
    if (!saved || saved->empty()) return text;
    return Plural(saved->size(), "Reolink camera", "Reolink cameras") + " set up. " + text;
}

}  // namespace

WizardOperations NetOperations() {
    return {
        .Look = setup::Find,
        .Probe = [](const auto&... given) { return setup::Probe(given...); },
        .FindUDP = setup::FindUDP,
        .Run = [](const auto&... given) { return setup::Run(given...); },
        .Bluetooth = bluetooth::Send,
        .ArmHook = armHook,
        .ArmMail = armMail,
    };
}

cards::Integration Wizard(const driver::World& world, WizardOperations operations) {
    return {
        .ID = "reolink",
        .Name = "Reolink camera",
        .About =
            "Set up a new Reolink camera without the Reolink app and show it in Apple Home: the "
            "helper gives it a password and your Wi-Fi, then shows its live video and pictures as "
            "a camera in Home.",
        .Kind = cards::Flow::Setup,
        .Action = "Start",
        .Icon = cards::Icon::Camera,
        .Fields = firstFields(),
        .Submit =
            [world, operations = std::move(operations)](const Context& context, int number,
                                                        const auto& form, cards::Carried& state) {
                // The step holds only references: to this lambda's copies of world and operations,
                // and to the context, form and state of this post. It must not outlive the call,
                // and whatever a later form needs has to go into state.
                wizardStep step(context, world, operations, form, state);
                return number == 0 ? step.start() : step.resume();
            },
        .Status = [world] { return statusOf(world); },
    };
}

// Checks everything before it writes to state, so a refused form changes nothing there.
wizardStep::answer wizardStep::start() {
    const setup::WiFi typed{form.Get("ssid"), form.Get("password")};
    TRY(typed.Check());
    const auto password = form.Get("camera");
    TRY(protocol::CheckPlainPassword(password));
    TRY(const auto uid, cleanUID(form.Get("uid")));
    // Checked here because later forms can't change the password: battery cameras get theirs over a
    // protocol without markup.
    if (!uid.empty()) TRY(protocol::CheckPassword(password));
    const std::string name(Trim(form.Get("name")));
    // Counted in characters and not in bytes: 64 accented letters, which take 128 bytes in UTF-8,
    // still fit.
    if (CountCharacters(name) > maxNameLength) {
        return Errorf("choose a name of at most {} characters", maxNameLength);
    }

    // Replaces the whole state, so nothing of an earlier run, such as its offered cameras, is
    // carried into this one.
    state = {{"stage", "find"},    {"ssid", typed.SSID}, {"wifi", typed.Password},
             {"camera", password}, {"uid", uid},         {"name", name}};
    // Later steps ask only whether this key exists, not what it holds, so it must be absent when
    // the Wi-Fi doesn't fit in a code.
    if (setup::WiFiQR(typed)) state["qr"] = "yes";
    return codeStep("");
}

wizardStep::answer wizardStep::resume() {
    const auto stage = state["stage"];
    if (stage == "find") return connect();
    if (stage == "choose") return choose();
    if (stage == "wifi") return onWiFi();
    if (stage == "record") return recordChoice();
    // Reached when the state has no stage or an unknown one.
    return Error("please start camera setup again");
}

// The first match wins: "ready" beats "bt", and both beat the digits. Someone who types 1234 but
// also ticks "ready" starts the search and gets no new code, which is why the help texts ask to
// leave that box unticked. Digits count only if the Wi-Fi fits in a code at all; otherwise they
// end in the error below.
wizardStep::answer wizardStep::connect() {
    if (ticked("ready")) return state["uid"].empty() ? find() : battery();
    if (ticked("bt")) return sendBluetooth();
    const std::string digits(Trim(form.Get("last4")));
    if (!digits.empty() && state.contains("qr")) return codeStep(digits);
    return Error("plug the camera in, or show it the code, and tick the box first");
}

// Serves both start, with no digits, and connect, with the ones just typed.
wizardStep::answer wizardStep::codeStep(const std::string& digits) {
    const bool hasCode = state.contains("qr");
    cards::StepResult next{.Prompt = connectPrompt(!state["uid"].empty(), hasCode)};
    if (!digits.empty()) next.Prompt.insert(0, "Here's a new code with the camera's 4 digits. ");

    auto& fields = next.Fields.emplace();
    fields.push_back(readyField());
    if (hasCode) {
        // start already made a code from this same Wi-Fi, so a failure here is put down to the
        // digits.
        const auto code = setup::WiFiQR(wifi(), digits);
        if (!code) {
            return Error(
                "Type just the 4 digits printed by themselves under the square code on the camera, "
                "or leave that box empty.");
        }
        next.QR = *code;
        fields.push_back(digitsField(digits));
    }
    fields.push_back(bluetoothField());
    return next;
}

wizardStep::answer wizardStep::sendBluetooth() {
    const bluetooth::BLEWiFi given{.SSID = state["ssid"],
                                   .Password = state["wifi"],
                                   .Country = bluetooth::Country(),
                                   .ReplyWait = bluetoothReplyWait};
    // Asked before anything is sent, so a Wi-Fi that doesn't fit is reported without waiting for
    // the radio.
    if (const auto fits = bluetooth::CheckBLEWiFi(given); !fits) {
        return Wrap("The camera can't take that Wi-Fi", fits.error());
    }
    const auto sent = operations.Bluetooth(context, state["uid"], given);
    // A missing reply doesn't count as a failure, because a camera that joins at once may not
    // answer. It only changes the prompt below; any other error ends the step.
    if (!sent && !Is(sent.error(), bluetooth::ErrNoReply)) return bluetooth::Problem(sent.error());

    // Starts in lower case because both prompts put it after a comma.
    const auto next = Format("then tick the box and press Continue: the helper looks for it{}.",
                             state["uid"].empty() ? "" : " by its UID");
    const auto prompt =
        sent ? "The camera has your Wi-Fi. Wait until it says it connected, up to a minute, " + next
             : Format(
                   "The camera took your Wi-Fi over Bluetooth but didn't answer, which it does "
                   "when it joins straight away. Wait a minute, {} If it can't find it, the Wi-Fi "
                   "name or password may be wrong.",
                   next);
    // The stage is still "find", so ticking this box leads through connect to battery or find.
    return cards::StepResult{.Prompt = prompt, .Fields = std::vector{readyField()}};
}

}  // namespace tarnwel::reolink
