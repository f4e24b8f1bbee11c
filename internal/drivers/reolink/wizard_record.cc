// The wizard's last stage: how the saved camera reports motion. It tries a webhook first and then
// mail. If neither works, the user may choose to keep the camera awake.

#include "base/text.h"
#include "internal/drivers/reolink/alerts.h"
#include "internal/drivers/reolink/protocol/events.h"
#include "internal/drivers/reolink/wizard.h"
#include "platform/crypto/random.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;

// Applies to each arming call by itself: a camera that refuses the webhook late and then stalls on
// mail can take up to twice this long in one submission.
constexpr Duration armTimeout = 40s;
constexpr size_t hookOctets = 16;
constexpr size_t mailboxOctets = 8;

constexpr std::string_view allowRecording =
    "in the Home app, open the camera's settings and choose Stream & Allow Recording.";
constexpr std::string_view fellAsleep =
    "The camera fell asleep before the helper could turn on recording. To have Home record it, set "
    "it up here again with the same camera password, waking it first.";

// Gives two hex digits per octet, so the 16 octets of a hook become 32 digits and the 8 of a
// mailbox become 16.
std::string randomDigits(size_t octets) { return Hex(crypto::SystemRandom().Octets(octets)); }

// Saves nothing, so callers store the camera first. The summary comes without its full stop, which
// is added here: "Gate" and "password set and on your Wi-Fi" give "Gate: password set and on your
// Wi-Fi."
cards::StepResult finished(const Account& camera, std::string_view summary,
                           std::string_view advice) {
    return {.Found = {Format("{}: {}.", camera.Name, summary)},
            .Note = Format("Home adds each camera by itself, with the helper's setup code; Apple "
                           "Home and Pendrake then show its live view and pictures. {}",
                           advice),
            .Pair = {{camera.DeviceKey(), camera.Name}}};
}

// `tested` is false when the camera took the mail settings but its test mail hasn't arrived. That
// still counts as set up, with a hint added.
std::string mailAdvice(bool tested) {
    return Format(
        "It emails the helper when it sees motion, then sleeps again, so its battery lasts. Home "
        "can record it: {} Home starts recording a moment after the motion, while the camera "
        "wakes.{}",
        allowRecording,
        tested ? ""
               : " The helper didn't get the camera's test email yet; if Home doesn't see its "
                 "motion after the restart, set it up here again.");
}

// Explains why the camera will never take our webhook. Empty for other failures, such as a camera
// that wasn't reached.
std::string whyNoHook(const Error& failure) {
    if (Is(failure, protocol::ErrNoWebhook)) {
        return "This camera can't tell the helper when it sees motion while it sleeps.";
    }
    if (Is(failure, ErrHookTaken)) {
        return "This camera is already set to tell another program (Home Assistant, say) when it "
               "sees motion, even if that's switched off now, and the helper leaves that alone.";
    }
    // recording() takes the empty text as "may work another time" and stops there, without trying
    // mail.
    return "";
}

// The reason must be whole sentences, as more are added after it. "off" is preselected, so
// pressing Continue unchanged spares the battery.
cards::StepResult offerKeepingAwake(const std::string& reason) {
    const cards::AddField field{
        .Name = "record",
        .Label = "Recording",
        .Type = cards::Input::Select,
        .Options = {{"awake", "Keep it awake so Home can record it"},
                    {"off", "Don't record; let it sleep (live view still works)"}},
        .Value = "off"};
    return {.Prompt = reason +
                      " The helper can keep it awake instead, so Home records it whenever it sees "
                      "motion. A battery kept awake lasts days rather than months, so choose this "
                      "only for a camera on a solar panel or a charger.",
            .Fields = std::vector{field}};
}

}  // namespace

wizardStep::answer wizardStep::recording(Account camera, std::string_view summary) {
    // A copy, so a new hook reaches the saved account only once the camera has accepted it.
    auto hooked = camera;
    // Setting up again reuses the saved hook, so a camera that already has it stays valid.
    if (hooked.Hook.empty()) hooked.Hook = randomDigits(hookOctets);
    const auto armed = operations.ArmHook(Scope(context, armTimeout), hooked);
    if (armed) {
        TRY(Put(world, hooked));
        return finished(camera, summary,
                        Format("Home can record it when it sees motion: {}", allowRecording));
    }
    auto reason = whyNoHook(armed.error());
    // The camera may have taken the webhook before and just not answered now, so a saved hook or
    // mailbox is left alone.
    if (reason.empty()) return finished(camera, summary, fellAsleep);
    // The refusal is final, so a hook from an earlier setup goes too. The first save in
    // recordByMail makes that last.
    camera.Hook.clear();
    return recordByMail(std::move(camera), summary, std::move(reason));
}

wizardStep::answer wizardStep::recordByMail(Account camera, std::string_view summary,
                                            std::string reason) {
    // Saves the camera first: arming sends a test mail, and the receiver only accepts mail for
    // saved mailboxes.
    if (camera.Mail.empty()) camera.Mail = "cam-" + randomDigits(mailboxOctets);
    TRY(Put(world, camera));
    const auto tested = operations.ArmMail(Scope(context, armTimeout), camera);
    if (tested) return finished(camera, summary, mailAdvice(*tested));

    // A taken mailbox adds its sentence to the reason, and a camera without email goes on with the
    // reason as it is. Other failures, such as a timeout, end the setup but keep the mailbox saved
    // for the next try.
    if (Is(tested.error(), ErrMailTaken)) {
        reason +=
            " It also sends its email alerts somewhere already, and the helper leaves those alone.";
    } else if (!Is(tested.error(), protocol::ErrNoEmail)) {
        return finished(camera, summary, fellAsleep);
    }
    // Takes back the mailbox saved before arming, since this camera won't send to it.
    camera.Mail.clear();
    TRY(Put(world, camera));
    // The answer arrives in a later submission, so the camera and summary wait in the state, where
    // recordChoice picks them up.
    state["stage"] = "record";
    state["saved"] = json::Encode(camera);
    state["where"] = summary;
    return offerKeepingAwake(reason);
}

wizardStep::answer wizardStep::recordChoice() {
    auto camera = json::Decode<Account>(state["saved"]);
    if (!camera) return Error("please start camera setup again");
    const auto choice = form.Get("record");
    if (choice != "awake" && choice != "off") return Error("choose one");
    // Set for both answers, so "off" also undoes an earlier "awake".
    camera->KeepAwake = choice == "awake";
    TRY(Put(world, *camera));
    const auto advice =
        camera->KeepAwake
            ? Format(
                  "It's kept awake so Home can record it: {} Keep an eye on its battery in the "
                  "Reolink app.",
                  allowRecording)
            : "It isn't recorded, so its battery lasts; set it up here again to change that.";
    return finished(*camera, state["where"], advice);
}

}  // namespace tarnwel::reolink
