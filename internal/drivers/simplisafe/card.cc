#include <algorithm>

#include "base/text.h"
#include "internal/drivers/simplisafe/account.h"
#include "internal/drivers/simplisafe/driver.h"
#include "internal/drivers/simplisafe/sensor.h"

namespace tarnwel::simplisafe {
namespace {

using cards::Input;

Result<cards::StepResult> begin(const cards::Submitted& form, cards::Carried& carried) {
    const auto control = form.Get("control");
    if (!ControlMode(control)) return Error("pick what the Home app may do");
    const auto signIn = StartSignIn();
    carried["control"] = control;
    carried["verifier"] = signIn.Verifier;
    return cards::StepResult{
        .Prompt =
            "SimpliSafe only lets other programs in through its own sign-in page. Use a computer "
            "with Chrome, Edge or Firefox for this, not a phone (a phone's SimpliSafe app takes "
            "the sign-in over). Open the button below. On SimpliSafe's page press F12 "
            "(Cmd+Option+I on a Mac) and choose Network. Then sign in and approve the email or "
            "text SimpliSafe sends. The page then looks stuck: that's expected. Under Network, "
            "right-click the line that starts with “callback?code=” and choose Copy and Copy URL. "
            "In Firefox, click the line with “NS_ERROR_UNKNOWN_PROTOCOL”, right-click “Location” "
            "beside it and choose Copy Value. Paste it here.",
        .Fields =
            std::vector<cards::AddField>{
                {.Name = "pasted", .Label = "What you copied", .Type = Input::Paste}},
        .Link = signIn.Address,
        .LinkLabel = "Sign in to SimpliSafe",
    };
}

Result<cards::StepResult> finish(const Context& context, const driver::World& world,
                                 const cards::Submitted& form, cards::Carried& carried) {
    const SignedIn signedIn{.Pasted = form.Get("pasted"),
                            .Verifier = carried["verifier"],
                            .Control = carried["control"]};
    TRY(const auto saved, Link(context, world, signedIn, [](const std::string&) {}));
    cards::StepResult result;
    for (const auto& system : saved.Systems) {
        result.Found.push_back(system.Name + " (alarm)");
        for (const auto& sensor : system.Sensors) {
            result.Found.push_back(Format("{} ({})", sensor.Label(), KindName(sensor.Type)));
        }
        for (const auto& camera : system.Cameras) {
            result.Found.push_back(Format("{} (camera)", camera.Label()));
            if (!camera.Hidden) result.Pair.push_back({system.Key(camera), camera.Label()});
        }
    }
    return result;
}

std::string count(const std::vector<Account>& saved) {
    size_t devices = 0;
    for (const auto& account : saved) {
        for (const auto& system : account.Systems) devices += 1 + system.Sensors.size();
    }
    return driver::LinkedText(saved.size(), devices);
}

// Starts with the saved choice. If several accounts differ, the most restrictive one wins.
cards::AddField controlField(const driver::World& world) {
    auto mode = Control::Full;
    for (const auto& account : Accounts.Load(world).value_or(std::vector<Account>())) {
        mode = std::max(mode, ControlMode(account.Control).value_or(Control::ReadOnly));
    }
    constexpr const char* words[] = {"control", "arm-only", "read-only"};
    return {
        .Name = "control",
        .Label = "What the Home app may do",
        .Type = Input::Select,
        .Options = {{"control", "Arm, disarm, lock and unlock"},
                    {"arm-only",
                     "Only arm and lock (disarming and unlocking stay in the SimpliSafe app)"},
                    {"read-only", "Only show it"}},
        .Value = words[static_cast<size_t>(mode)],
    };
}

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    return {{
        .ID = "simplisafe",
        .Name = "SimpliSafe",
        .About = "SimpliSafe 3 alarms: arm and disarm from the Home app, with the entry, motion, "
                 "smoke, carbon monoxide, water and temperature sensors and the smart lock.",
        .Action = "Start signing in",
        .Icon = cards::Icon::Alarm,
        .Drivers = {"simplisafe"},
        .Form = [world] { return std::vector{controlField(world)}; },
        .Submit =
            [world](const Context& context, int step, const cards::Submitted& form,
                    cards::Carried& carried) {
                return step == 0 ? begin(form, carried) : finish(context, world, form, carried);
            },
        .Status = Accounts.Status(world, count, driver::LinkedNote),
    }};
}

}  // namespace tarnwel::simplisafe
