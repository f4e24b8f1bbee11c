// The wizard's middle: finding the camera, giving it its password and the Wi-Fi, and saving it.

#include <algorithm>
#include <optional>

#include "base/join.h"
#include "base/text.h"
#include "base/threads.h"
#include "internal/drivers/reolink/protocol/device.h"
#include "internal/drivers/reolink/wizard.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
using cards::AddField;
using setup::Found;
using setup::State;

// The limit for one camera. The probes run side by side, so it is also roughly the wait for all of
// them.
constexpr Duration probeTimeout = 8s;
constexpr Duration uidSearchTimeout = 20s;
constexpr size_t serialEnding = 4;  // number of characters shown

constexpr std::string_view onWiFiSummary = "password set and on your Wi-Fi";
constexpr std::string_view onCableSummary =
    "password set, on its cable: this model has no Wi-Fi, so leave the cable in";
constexpr std::string_view noWebSummary =
    "password set. This model takes no Wi-Fi from the helper, so leave its cable in if it has one";
constexpr std::string_view unprovenSummary =
    "password set. If it isn't on your Wi-Fi yet, the camera couldn't be given it: an older one "
    "that has Wi-Fi must be reset with its reset button first. Leave its cable in if it has one";

// Returns a reference to one of its arguments. A literal passed in becomes a temporary that is
// gone after the caller's statement, so copy the result if it is needed longer.
const std::string& firstOf(const std::string& wanted, const std::string& otherwise) {
    return wanted.empty() ? otherwise : wanted;
}

net::Address addressOf(const Account& saved) { return saved.Access.Addr(); }

// A saved camera's own password is the likeliest.
setup::Passwords withFirst(const std::string& password, setup::Passwords others) {
    // An empty password means that nothing is saved, and the list stays as it is. Otherwise the
    // password is erased before it is put in front, so it isn't tried twice: "b" with {"", "b"}
    // gives {"b", ""}.
    if (password.empty()) return others;
    std::erase(others, password);
    others.insert(others.begin(), password);
    return others;
}

// A saved camera lets us in with its own password, but only the one in the form can set it up.
State stateWith(const std::string& password, const Found& camera) {
    // camera.Password is the one that let us in. If a saved "a" did so while the form says "b",
    // the camera counts as Locked; if both are "a", it stays Password. Other states pass through
    // unchanged.
    const bool hasOther = camera.State == State::Password && camera.Password != password;
    return hasOther ? State::Locked : camera.State;
}

Error tryAgain(const Error& failure) {
    return {failure.Text() + ". Press Continue to try again", failure};
}

// Ask this only after stateWith, or a camera that opened with some other password would count as
// usable.
bool isUsable(const Found& camera) {
    return camera.State == State::New || camera.State == State::Password;
}

// None of the cameras is usable.
Error noneFound(const std::vector<Found>& cameras) {
    std::string_view seen;
    // One camera that can't be signed in to decides the text, even if others just have a password.
    // An empty list adds nothing.
    if (std::ranges::count(cameras, State::NoLogin, &Found::State) > 0) {
        seen = " It found a Reolink camera that can't be signed in to.";
    } else if (!cameras.empty()) {
        seen =
            " It found a Reolink camera that already has a password; only a new camera, or one "
            "reset with its reset button, can be set up here.";
    }
    return Errorf(
        "The helper didn't find a new Reolink camera on your network yet. A camera can take a "
        "minute or two to start: press Continue to look again.{} For a battery camera, or one with "
        "no network socket, start again and type the camera's UID: it's printed on the camera, "
        "usually under its QR code.",
        seen);
}

std::string labelOf(const Found& camera) {
    auto label = "Reolink " + firstOf(camera.Model, "camera");
    // A serial number of fewer than 4 characters is left out, which also keeps substr within the
    // text. Model "E1" with serial "ABC12345" gives "Reolink E1, serial number ending 2345".
    if (camera.Serial.size() >= serialEnding) {
        label +=
            ", serial number ending " + camera.Serial.substr(camera.Serial.size() - serialEnding);
    }
    return camera.State == State::Password ? label + ", set up here before" : label;
}

// The list must not be empty, because its first camera is preselected. Each option's value is the
// camera's address as text, which choose parses and looks up again.
cards::StepResult whichCamera(const std::vector<Found>& cameras) {
    AddField field{.Name = "cam",
                   .Label = "Camera",
                   .Type = cards::Input::Select,
                   .Value = cameras.front().Addr.Text()};
    for (const auto& camera : cameras) {
        field.Options.push_back({camera.Addr.Text(), labelOf(camera)});
    }
    const bool anyKnown = std::ranges::count(cameras, State::Password, &Found::State) > 0;
    return {.Prompt = anyKnown
                          ? "Which camera are you setting up? The serial number is on its label. A "
                            "camera set up here before has the same password, so the helper can't "
                            "tell it apart from a new one on its own."
                          : "The helper found more than one new Reolink camera. Which one are you "
                            "setting up? The serial number is on its label.",
            .Fields = std::vector{field}};
}

cards::StepResult unplugCable() {
    const AddField field{.Name = "unplugged",
                         .Label = "Is the cable out?",
                         .Type = cards::Input::Checks,
                         .Options = {{"yes", "I unplugged the network cable"}}};
    return {.Prompt =
                "The camera has its password and your Wi-Fi. Now unplug its network cable, leaving "
                "it switched on. It joins your Wi-Fi within a minute or two; then press Continue "
                "and the helper checks.",
            .Fields = std::vector{field}};
}

}  // namespace

// Returns the cameras in the order of their addresses. Devices that don't answer aren't cameras.
// Saved cameras get their own password first: after a few wrong ones they refuse the right one too.
Result<std::vector<Found>> wizardStep::probeAll(const setup::Passwords& passwords) {
    TRY(const auto addresses, operations.Look(context));
    // If the saved cameras can't be read, the search goes on with only the passwords given.
    const auto saved = Accounts.Load(world).value_or(std::vector<Account>());
    // One slot for each address: the threads write to different elements and need no lock, and the
    // order of the addresses is kept whichever probe ends first.
    std::vector<std::optional<Found>> answers(addresses.size());
    Threads probes;
    for (size_t i = 0; i < addresses.size(); i++) {
        // i is copied because the loop goes on changing it. Everything else is captured by
        // reference, so Join must come before these locals go away.
        const auto probe = [&, i] {
            const auto own = std::ranges::find(saved, addresses[i], addressOf);
            const auto tried =
                own == saved.end() ? passwords : withFirst(own->Access.Password, passwords);
            auto found = operations.Probe(Scope(context, probeTimeout), {addresses[i]}, tried);
            if (found) answers[i] = *std::move(found);
        };
        // If no thread can be started, the probe runs right here: slower, but no address is
        // skipped.
        if (!probes.Start("reolink probe", probe)) probe();
    }
    probes.Join();

    std::vector<Found> cameras;
    for (auto& found : answers) {
        if (!found) continue;
        // Done after Join because it reads state, which the probes leave alone.
        found->State = stateWith(state["camera"], *found);
        cameras.push_back(*std::move(found));
    }
    return cameras;
}

wizardStep::answer wizardStep::find() {
    // The empty password is for a camera fresh from the box, the other for one that an earlier run
    // already gave this password.
    TRY(auto cameras, probeAll({"", state["camera"]}));
    if (std::ranges::none_of(cameras, isUsable)) return noneFound(cameras);
    std::erase_if(cameras, std::not_fn(isUsable));

    // Remembered for two readers: setUp, in case the camera doesn't tell its serial number then,
    // and onWiFi, which must know what was seen at each address before.
    for (const auto& camera : cameras) state["sn:" + camera.Addr.Text()] = camera.Serial;
    // The form suggests the first one. Saved cameras can be set up again, but not by mistake in
    // place of a new one.
    std::stable_partition(cameras.begin(), cameras.end(),
                          [](const Found& camera) { return camera.State == State::New; });
    // Only a single new camera is set up without asking. A single known one still gets the form,
    // so that it isn't set up again unasked.
    if (cameras.size() == 1 && cameras[0].State == State::New) {
        return setUp(cameras[0].Addr, State::New);
    }
    state["stage"] = "choose";
    for (const auto& camera : cameras) {
        state["offered:" + camera.Addr.Text()] = camera.State == State::New ? "new" : "known";
    }
    return whichCamera(cameras);
}

// Sends the passwords only to an address that the form offered.
wizardStep::answer wizardStep::choose() {
    const auto address = net::Address::Parse(form.Get("cam"));
    // An address that can't be parsed and one that was never offered both end up empty here and
    // get the same error. Whether the camera is new also comes from this entry, not from the form.
    const auto offered = address ? state["offered:" + address->Text()] : "";
    if (offered.empty()) return Error("choose one of the cameras");
    return setUp(*address, offered == "new" ? State::New : State::Password);
}

wizardStep::answer wizardStep::setUp(const net::Address& address, State found) {
    const auto camera =
        operations.Run(context, {address, state["uid"]}, found, state["camera"], wifi());
    // The stage is unchanged at this point, so Continue runs the same step again.
    if (!camera) return tryAgain(camera.error());
    // The search may have learned the model already, so an empty answer doesn't wipe it. The
    // serial number falls back in the same way to the one seen at this address.
    state["model"] = firstOf(camera->Model, state["model"]);
    state["serial"] = firstOf(camera->Serial, state["sn:" + address.Text()]);

    // Not saved yet, because the address will change when the cable comes out. The old address is
    // kept so that onWiFi can rule it out.
    if (camera->WiFiSet) {
        state["stage"] = "wifi";
        state["cable"] = address.Text();
        return unplugCable();
    }
    const auto noWeb = camera->Unproven ? unprovenSummary : noWebSummary;
    // Used only if the camera isn't on the Wi-Fi. With an empty Scheme, Unproven picks between two
    // texts; with any other, the text says to leave the cable in.
    const auto wired = camera->Scheme.empty() ? noWeb : onCableSummary;
    return save({.Addr = address, .Model = state["model"], .Serial = state["serial"]},
                camera->OnWiFi ? onWiFiSummary : wired);
}

wizardStep::answer wizardStep::onWiFi() {
    if (!ticked("unplugged"))
        return Error("unplug the camera's network cable and tick the box first");
    // No empty password this time: the camera has been given its own, so a new one nearby is not
    // what we look for.
    TRY(const auto cameras, probeAll({state["camera"]}));
    const auto moved = std::ranges::find_if(cameras, [&](const Found& camera) {
        const auto address = camera.Addr.Text();
        // After stateWith, the state Password means that the form's password opened it. The
        // address on the cable doesn't count, as it wouldn't show that the Wi-Fi works.
        if (camera.State != State::Password || address == state["cable"]) return false;
        const auto serial = protocol::OwnSerial(state["serial"]);
        // A usable serial number settles it alone. Without one, the candidate must lack one too,
        // and what it reports must differ from what find noted at that address. An address without
        // a note compares as empty, so a camera that reports nothing at all isn't accepted there.
        if (!serial.empty()) return camera.Serial == serial;
        // On the cable it had another hardware address. So it is one that wasn't there before.
        return protocol::OwnSerial(camera.Serial).empty() &&
               state["sn:" + address] != camera.Serial;
    });
    if (moved == cameras.end()) {
        return Error(
            "The helper can't see the camera on your Wi-Fi yet. Give it another minute and press "
            "Continue. If it still isn't there, the Wi-Fi name or password may be wrong: plug the "
            "cable back in and start again with the same camera password.");
    }
    // Takes the serial number reported now, which in the second case above isn't the one seen on
    // the cable.
    return save({.Addr = moved->Addr,
                 .Model = firstOf(moved->Model, state["model"]),
                 .Serial = moved->Serial},
                onWiFiSummary);
}

wizardStep::answer wizardStep::battery() {
    const auto& uid = state["uid"];
    const auto& password = state["camera"];
    const auto saved = Kept(world, {.UID = uid});
    // The saved password goes first if there is one; otherwise the order is none, then the one
    // from the form.
    const auto found = operations.FindUDP(Scope(context, uidSearchTimeout), uid,
                                          withFirst(saved.Access.Password, {"", password}));
    if (!found) {
        return Error(
            "The helper can't find a camera with that UID on your network yet. Check the UID, wait "
            "until the camera says it connected, then press Continue. If the camera has gone to "
            "sleep, press its button or walk in front of it to wake it. If it never said it "
            "connected, start again and check the Wi-Fi name and password.");
    }
    const auto now = stateWith(password, *found);
    if (now == State::Locked) {
        return Error(
            "The helper found the camera, but it already has another password. Only a new camera, "
            "or one reset with its reset button, can be set up here.");
    }
    if (now == State::Account) {
        return Error(
            "The helper found the camera, but it already has another password, or it only signs in "
            "through a Reolink account, so the helper can't set it up.");
    }
    if (now == State::NoLogin) {
        return Error(
            "The helper found the camera, but it can't be signed in to: it refuses the login that "
            "the helper knows.");
    }
    state["model"] = found->Model;
    // Stored under the same key that find uses, so setUp can fall back to it.
    state["sn:" + found->Addr.Text()] = found->Serial;
    // stateWith only ever changes a state to Locked, which has returned above, so found->State
    // equals now here.
    return setUp(found->Addr, found->State);
}

wizardStep::answer wizardStep::save(const setup::Identity& identity, std::string_view summary) {
    // The name is the typed one, else the model, else "Reolink": with no name typed, an "E1" is
    // called "E1".
    Account camera{.UID = state["uid"],
                   .Serial = identity.Serial,
                   .Access = {identity.Addr.Text(), state["camera"]},
                   .Name = firstOf(state["name"], firstOf(identity.Model, "Reolink")),
                   .Model = identity.Model};
    // The address can change, so it can't identify a camera. One of these two has to.
    if (camera.UID.empty() && camera.Serial.empty()) {
        return Error(
            "The camera didn't say its serial number, so the helper can't keep it apart from "
            "others. Press Continue to try again.");
    }
    // A camera that is set up again may still use these to report.
    const auto before = Kept(world, camera);
    camera.Hook = before.Hook;
    camera.Mail = before.Mail;
    // Saved before recording goes on, so a failure in that later step doesn't lose the camera and
    // its new password.
    TRY(auto saved, Put(world, camera));
    return recording(std::move(saved), summary);
}

}  // namespace tarnwel::reolink
