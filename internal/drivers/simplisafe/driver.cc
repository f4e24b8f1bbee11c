#include "internal/drivers/simplisafe/driver.h"

#include <algorithm>
#include <iterator>

#include "base/join.h"
#include "base/plural.h"
#include "base/text.h"
#include "base/utf8.h"
#include "base/worker.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/simplisafe/camera.h"

namespace tarnwel::simplisafe {
namespace {

using driver::Call;
using driver::Env;
using driver::Running;
using driver::World;

// The subcommand

constexpr Duration linkTimeout = std::chrono::seconds(60);

std::string pastePrompt() {
    const auto callback = setting::Redirect.Get();
    return Format(
        "Then paste the {}:// address (it is in the list under Network, not in the console): ",
        callback.substr(0, callback.find(':')));
}

Result<void> add(const Call& call, const World& world, const std::string& control) {
    TRY(ControlMode(control));
    const auto signIn = StartSignIn();
    call.Say(
        Format("Open this in Chrome, Edge or Firefox on a computer. Press F12 (Cmd+Option+I on a "
               "Mac), choose Network, and sign in:\n\n{}\n",
               signIn.Address));
    TRY(const auto pasted, call.Console.ReadLine(call.Ctx, pastePrompt()));

    const SignedIn signedIn{.Pasted = pasted, .Verifier = signIn.Verifier, .Control = control};
    TRY(const auto saved, Link(Scope(call.Ctx, linkTimeout), world, signedIn,
                               [&](const std::string& line) { call.Say(line); }));
    call.Say(Format(
        "saved {} SimpliSafe systems ({}); restart tarnwel-server -bridge to show them in Home",
        saved.Systems.size(), saved.ControlWord()));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("user {} ({})", account.UserID, account.ControlWord()));
    for (const auto& system : account.Systems) {
        call.Say(Format("  {}  {}", OneLine(system.Name), OneLine(system.Serial)));
        for (const auto& sensor : system.Sensors) {
            call.Say(Format("    {}  {}  {}", sensor.Name.empty() ? "-" : OneLine(sensor.Name),
                            KindName(sensor.Type), OneLine(sensor.Serial)));
        }
    }
}

Result<void> runCommand(const Call& call) {
    std::string control;
    const driver::Command command{
        .Name = "simplisafe",
        .Options = {{"control", &control,
                     "with add: what Home may do: control (default), arm-only or read-only"}},
        .Verbs = {{"add", [&](const World& world) { return add(call, world, control); }},
                  driver::ListVerb(call, Accounts, show)},
        .NoVerb = "simplisafe add or simplisafe list",
        .Unknown =
            [](const std::string& verb) {
                return Format("unknown command simplisafe {}: add, list", verb);
            },
    };
    return command.Run(call);
}

// The card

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
                {.Name = "pasted", .Label = "What you copied", .Type = cards::Input::Paste}},
        .Link = signIn.Address,
        .LinkLabel = "Sign in to SimpliSafe",
    };
}

Result<cards::StepResult> finish(const Context& context, const World& world,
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
cards::AddField controlField(const World& world) {
    auto mode = Control::Full;
    for (const auto& account : Accounts.Load(world).value_or(std::vector<Account>())) {
        mode = std::max(mode, ControlMode(account.Control).value_or(Control::ReadOnly));
    }
    constexpr const char* words[] = {"control", "arm-only", "read-only"};
    return {
        .Name = "control",
        .Label = "What the Home app may do",
        .Type = cards::Input::Select,
        .Options = {{"control", "Arm, disarm, lock and unlock"},
                    {"arm-only",
                     "Only arm and lock (disarming and unlocking stay in the SimpliSafe app)"},
                    {"read-only", "Only show it"}},
        .Value = words[static_cast<size_t>(mode)],
    };
}

std::vector<cards::Integration> makeCards(const World& world) {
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

// The driver

constexpr Duration pictureTimeout = std::chrono::seconds(15);

Control controlOf(const Account& account, const Logf& logf) {
    const auto control = ControlMode(account.Control);
    if (!control) logf("{}; using read-only", control.error());
    return control.value_or(Control::ReadOnly);
}

void startCamera(const Env& env, Running& running, System& system, const SavedCamera& saved) {
    const driver::SavedCamera bridge{.Key = system.Saved.Key(saved),
                                     .ID = saved.UUID,
                                     .Name = saved.Name.empty() ? "SimpliSafe camera" : saved.Name,
                                     .Doorbell = saved.IsDoorbell()};
    // Two users may share a system, so its cameras can be published already.
    if (std::ranges::count(running.Cameras, bridge.Key, &driver::CamServer::Key) > 0) return;

    CameraAccessory* camera = nullptr;
    const auto published =
        driver::PublishCamera(env, running, bridge, pictureTimeout, [&](bridge::IDs& ids) {
            auto made =
                std::make_unique<CameraAccessory>(system, saved, ids, env.Ctx.Time(), env.Logf);
            camera = made.get();
            return made;
        });
    if (!published) {
        return env.Logf("simplisafe camera {}: {}", OneLine(saved.UUID), published.error());
    }
    system.Watch(saved.UUID, *camera);
}

std::string healthName(const SavedSystem& system) { return system.Label() + " " + system.Serial; }

Result<void> startSystem(const Env& env, Running& running, System& system) {
    TRY(const auto accessories, system.Build(env.IDs));
    running.Accessories.insert(running.Accessories.end(), accessories.begin(), accessories.end());
    for (const auto& camera : system.Saved.Cameras) {
        if (!camera.Hidden && !camera.UUID.empty()) startCamera(env, running, system, camera);
    }
    auto& health =
        env.Health.Add("simplisafe", healthName(system.Saved), accessories, health::Told::ByDriver);
    health.Go([&](const Context& context) { system.Run(context, health.Reporter()); });
    return {};
}

Listener tellingAll(const std::vector<System*>& systems) {
    return {
        .OnEvent =
            [systems](const Event& event) {
                for (auto* system : systems) system->OnEvent(event);
            },
        .OnSubscribed =
            [systems] {
                for (auto* system : systems) system->Wake();
            },
    };
}

Result<void> startAccount(const Env& env, Running& running, const Account& account) {
    auto& client = running.Objects.Keep(Resume(env.Ctx, env, account));
    const auto control = controlOf(account, env.Logf);
    std::vector<System*> systems;
    for (const auto& saved : account.Systems) {
        auto& system = running.Objects.Make<System>(env.Ctx, client, saved, control, env.Logf);
        TRY(startSystem(env, running, system));
        systems.push_back(&system);
    }
    running.Objects.Make<Worker>(
        env.Ctx, "simplisafe",
        [&client, listener = tellingAll(systems), logf = env.Logf](const Context& life) {
            Listen(life, client, setting::Events.Get(), listener, logf);
        });
    return {};
}

Result<Running> start(const Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    Running running;
    for (const auto& account : saved) {
        if (!account.Systems.empty()) TRY(startAccount(env, running, account));
    }
    return running;
}

// "0A1B2C3D, 4E5F6071". Serials distinguish users, whose systems mostly have the same name.
std::string serialsOf(const Account& account) {
    return JoinTexts(account.Systems, ", ",
                     [](const SavedSystem& system) { return OneLine(system.Serial); });
}

cards::Account accountRow(const Account& account) {
    size_t devices = 0;
    for (const auto& system : account.Systems) {
        devices += 1 + system.Sensors.size() + system.Cameras.size();
    }
    cards::Account row{.Kind = Maker,
                       .Name = JoinTexts(account.Systems, ", ", &SavedSystem::Label),
                       .Detail = Plural(devices, "device", "devices")};
    std::ranges::transform(account.Systems, std::back_inserter(row.Health), healthName);
    return row;
}

std::vector<driver::SavedEntry> savedEntries(const accounts::Lists& lists) {
    auto users = Accounts.In(lists).value_or(std::vector<Account>());
    std::vector<driver::SavedEntry> entries;
    for (auto& user : users) {
        auto& entry = entries.emplace_back();
        entry.Ident = std::to_string(user.UserID);
        entry.Label = "SimpliSafe account";
        if (users.size() > 1) {
            entry.Label += user.Systems.empty() ? " without systems" : " of " + serialsOf(user);
        }
        user.Token = {};
        entry.Record = json::Encode(user);
    }
    return entries;
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "simplisafe",
        .Brand = Maker,
        .Command = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = savedEntries,
        .Pages = makePages,
    };
}

}  // namespace tarnwel::simplisafe
