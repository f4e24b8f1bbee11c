/*
 * Offers two cards, one that makes a virtual device and one that edits it, and starts the saved
 * devices. The cards don't touch running devices: they change the list in the accounts file
 * through Accounts.Update, and start() reads that list. It also loads the saved on/off states,
 * makes a Device from each account that passes its checks, and gives it a function that saves its
 * later changes. Form values go through fillIn, and so through Account::Validate, before they are
 * saved.
 */
#include "internal/drivers/virtualdev/driver.h"

#include <algorithm>

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/virtualdev/device.h"
#include "platform/crypto/random.h"

namespace tarnwel::virtualdev {
namespace {

using cards::AddField;
using cards::Input;
using cards::StepResult;
using cards::Submitted;
using driver::World;

// Makes 32 hex digits, which keeps the ID within the 64 characters and the alphabet that Validate
// allows.
constexpr size_t idOctets = 16;

constexpr ErrorKind errGone{"that device is no longer here; start again"};

AddField nameField(const std::string& name) {
    return {.Name = "name", .Label = "Name in Home", .Value = name};
}

AddField secondsField(int64_t seconds) {
    return {.Name = "seconds",
            .Label = "Turn off after this many seconds (0 means stay on)",
            .Type = Input::Number,
            .Value = std::to_string(seconds)};
}

// Reads the two fields above.
Result<void> fillIn(Account& account, const Submitted& form) {
    // An absent field, "1.5" and "-1" all fail here. The account is filled before Validate judges
    // it, so after an error the caller must not save it.
    const auto seconds = ParseNumber(form.Get("seconds"));
    if (!seconds || *seconds < 0 || *seconds > MaxSeconds) {
        return Error("choose a delay from 0 to 86400 seconds");
    }
    account.Seconds = *seconds;
    account.Name = Trim(form.Get("name"));
    return account.Validate();
}

// Explains a failure of the accounts file to the person.
Error explained(const Error& error, const std::string& whenUnsaved) {
    if (Is(error, accounts::ErrUnreadable)) return {"couldn't read saved devices", error};
    if (Is(error, accounts::ErrUnsaved)) return {whenUnsaved, error};
    // Errors such as errGone or those of Validate already speak to the person, and pass unchanged.
    return error;
}

// The ID is random and not made from the name, so two devices may both be called Fan. It must be
// set before fillIn, whose Validate checks it. The same check turns down an unknown kind, which is
// taken from the form as it is.
Result<StepResult> create(const World& world, const Submitted& form) {
    Account account{.ID = Hex(crypto::SystemRandom().Octets(idOctets)), .Kind = form.Get("kind")};
    TRY(fillIn(account, form));
    const auto added = Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        saved.push_back(account);
        return {};
    });
    if (!added) return explained(added.error(), "couldn't save the virtual device");
    return StepResult{
        .Found = {account.Name},
        .Note =
            "It starts off. Use Home automations to turn it on or off; it keeps its state when the "
            "helper restarts.",
    };
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "virtual device", "virtual devices");
}

// The card has one step, so Submit ignores the step number and the carried values. It holds a copy
// of `world`, since it is called after this function has returned.
cards::Integration createCard(const World& world) {
    const AddField kind = {.Name = "kind",
                           .Label = "Show as",
                           .Type = Input::Select,
                           .Options = {{"switch", "Switch"}, {"outlet", "Outlet"}},
                           .Value = "switch"};
    return {
        .ID = "virtual",
        .Name = "Virtual switch or outlet",
        .About =
            "A switch or outlet with no physical device, for Home automations. Optionally turn it "
            "off after a delay. It keeps its on or off when the helper restarts, and a delay "
            "carries on where it left off. It never runs a schedule or controls hardware itself.",
        .Action = "Create device",
        .Card = "Make a virtual device",
        .Icon = cards::Icon::Virtual,
        .Manage = true,
        .Local = true,
        .Starts = {{"Make a switch", "kind", "switch"}, {"Make an outlet", "kind", "outlet"}},
        .Fields = {nameField(""), kind, secondsField(0)},
        .Submit = [world](const Context&, int, const Submitted& form,
                          cards::Carried&) { return create(world, form); },
        .Status = Accounts.Status(world, count,
                                  "Making one here always adds a new device; Edit a virtual device "
                                  "changes one, and Remove devices takes one away."),
    };
}

std::vector<AddField> deviceChoice(const World& world) {
    AddField choice = {.Name = "device", .Label = "Device", .Type = Input::Select};
    // If the file can't be read, the list is empty, and browsers don't submit it.
    for (const auto& account : Accounts.Load(world).value_or(std::vector<Account>())) {
        choice.Options.push_back({account.ID, account.Name});
    }
    return {choice};
}

// First step of an edit. Besides filling the next page, it puts the ID and the values shown there
// into `carried`, which change() needs to tell what the person altered.
Result<StepResult> choose(const World& world, const Submitted& form, cards::Carried& carried) {
    const auto saved = Accounts.Load(world);
    if (!saved) return Error("couldn't read saved devices", saved.error());
    const auto account = std::ranges::find(*saved, form.Get("device"), &Account::ID);
    if (account == saved->end()) return errGone;

    carried = {{"device", account->ID},
               {"name", account->Name},
               {"seconds", std::to_string(account->Seconds)}};
    return StepResult{
        .Prompt = "Change " + account->Name + ".",
        .Fields = std::vector{nameField(account->Name), secondsField(account->Seconds)},
    };
}

// Saves only the values that differ from `shown`, since another page may have changed the rest.
Result<StepResult> change(const World& world, const Submitted& form, const cards::Carried& shown) {
    std::string name;  // as saved
    const auto changed = Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        // The ID comes from the first step, not from this form. The list is searched again within
        // the update, since the device may have been removed in between.
        const auto account = std::ranges::find(saved, shown.at("device"), &Account::ID);
        if (account == saved.end()) return errGone;
        // Example: the page showed Fan and 90, and another page has since saved Heater. Sending
        // Fan and 5 leaves the name at Heater, because Fan is what was shown, and sets the delay
        // to 5.
        const auto wanted = [&](const char* field, const std::string& now) {
            return form.Get(field) == shown.at(field) ? now : form.Get(field);
        };
        TRY(fillIn(*account, {{"name", wanted("name", account->Name)},
                              {"seconds", wanted("seconds", std::to_string(account->Seconds))}}));
        name = account->Name;
        return {};
    });
    if (!changed) return explained(changed.error(), "couldn't save the change");
    // A running Device keeps the name and delay it was built with, so the change needs a restart.
    return StepResult{.Headline = "Saved your change to " + name + ".", .Restart = true};
}

cards::Integration editCard(const World& world) {
    return {
        .ID = "virtual-manage",
        .Name = "Edit a virtual device",
        .About =
            "Change a virtual device's name or its delay. It stays the same device in Home, so "
            "automations that use it keep working.",
        .Kind = cards::Flow::Setup,
        .Action = "Next",
        .Card = "Edit a virtual device",
        .Icon = cards::Icon::Virtual,
        .Manage = true,
        .Local = true,
        .Shown =
            [world] {
                const auto saved = Accounts.Load(world);
                return !saved || !saved->empty();
            },
        .Form = [world] { return deviceChoice(world); },
        .Submit = [world](const Context&, int step, const Submitted& form,
                          cards::Carried& carried) -> Result<StepResult> {
            // A repeated step 1 gets the same `carried`, because change() doesn't update it: the
            // form is still compared with the page that choose() filled.
            if (step == 0) return choose(world, form, carried);
            if (step == 1) return change(world, form, carried);
            return errGone;
        },
    };
}

std::vector<cards::Integration> makeCards(const World& world) {
    return {createCard(world), editCard(world)};
}

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    // The save functions below refer to `states`, so `running` owns it and it lives on after
    // start() returns.
    auto& states = running.Objects.Make<States>(env.Dir, env.Logf);
    if (const auto loaded = states.Load(saved); !loaded) {
        // Not fatal: Of then returns a default State for each ID.
        env.Logf("virtual devices: {}; they start off", loaded.error());
    }
    for (const auto& account : saved) {
        // The function holds a copy of the ID, because `account` ends with start().
        const Persistence persistence{
            .Save = [&states, id = account.ID](const State& to) { return states.Save(id, to); },
            .Restore = states.Of(account.ID),
        };
        if (auto device = Device::New(env.Ctx, account, persistence, env.IDs, env.Logf)) {
            running.Accessories.push_back(running.Objects.Keep(*std::move(device)).Accessory());
        } else {
            // An account that fails Validate costs only itself. Its name may be what failed, so it
            // is quoted for the log.
            env.Logf("{}; {} skipped", device.error(), Quote(account.Name));
        }
    }
    return running;
}

// Nothing here has checked the account, so its kind may be empty. A Fan of kind outlet becomes
// "Fan (virtual outlet)".
driver::SavedEntry savedEntry(const Account& account) {
    const auto kind = account.Kind.empty() ? "device" : account.Kind;
    return {.Ident = account.ID, .Label = Format("{} (virtual {})", account.Name, kind)};
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "virtual",
        .Brand = "Tarnwel",
        .Vendor = "",
        .Start = start,
        .Integration = makeCards,
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
    };
}

}  // namespace tarnwel::virtualdev
