#include <algorithm>

#include "base/text.h"
#include "internal/drivers/ring/driver.h"
#include "internal/drivers/ring/inventory.h"

namespace tarnwel::ring {
namespace {

using cards::Input;
using cards::StepResult;
using driver::World;

constexpr int statusUnauthorized = 401;

// Says what the account's cameras and intercoms can't do without the key, if anything.
std::string missingEvents(const World& world, const std::string& email) {
    for (const auto& account : Accounts.Load(world).value_or(std::vector<Account>())) {
        if (!account.Is(email) || account.GetsEvents()) continue;
        if (std::ranges::none_of(account.Items, &Item::HasEvents)) continue;
        return Format(
            "Rings, motion and recordings are missing: the helper has no key for Ring's "
            "notifications. To turn them on, set {} and restart the helper.",
            setting::PushKey.Variable);
    }
    return "";
}

Result<StepResult> finish(const Context& context, const World& world, const std::string& email,
                          Client& client) {
    TRY(SaveLogin(world, email, client));
    const auto items = SaveInventory(context, world, email, client);
    if (!items) return Wrap("signed in, but couldn't list the Ring devices", items.error());

    StepResult done{.Note = missingEvents(world, email)};
    for (const auto& item : *items) {
        done.Found.push_back(Format("{} ({})", item.Name, item.Kind));
        if (item.IsCamera() && !item.Hidden) done.Pair.push_back({item.Key(), item.Name});
    }
    return done;
}

Result<StepResult> refused(bool withCode, const Error& why) {
    const auto* wanted = As<CodeWanted>(why);
    if (withCode && (wanted != nullptr || Is(why, ErrWrongCode))) {
        return Error("that code isn't right; check it and try again");
    }
    if (wanted != nullptr) {
        const cards::AddField code{
            .Name = "code", .Label = "Verification code", .Type = Input::Code};
        return StepResult{
            .Prompt = Format("Ring sent you a verification code. Enter {}.", wanted->Prompt),
            .Fields = std::vector{code},
        };
    }
    if (!withCode && HTTPStatusOf(why) == statusUnauthorized) {
        return Error("Ring refused the email or password");
    }
    return Wrap("couldn't sign in to Ring", why);
}

// Ring accepts the code only together with the password, and only from the same hardware id.
Result<StepResult> submit(const Context& context, const World& world, int step,
                          const cards::Submitted& form, cards::Carried& carried) {
    auto& email = carried["email"];
    auto& password = carried["password"];
    auto& hardwareID = carried["hardware"];
    std::string code;
    if (step == 0) {
        email = Trim(form.Get("email"));
        password = form.Get("password");
        if (email.empty() || password.empty()) {
            return Error("enter the email and password you use in the Ring app");
        }
        TRY(hardwareID, HardwareIDFor(world, email));
    } else {
        TRY(Accounts.Load(world));  // fail before the code is used up
        code = Trim(form.Get("code"));
    }

    const auto client = SignInClient(world, hardwareID);
    const auto outcome = client->Login(context, email, password, code);
    return outcome ? finish(context, world, email, *client) : refused(step > 0, outcome.error());
}

std::string linked(const std::vector<Account>& saved) {
    size_t devices = 0;
    for (const auto& account : saved) devices += account.Items.size();
    return driver::LinkedText(saved.size(), devices);
}

}  // namespace

std::vector<cards::Integration> makeCards(const World& world) {
    return {{
        .ID = "ring",
        .Name = "Ring",
        .About = Format(
            "Cameras and doorbells ({} in the Home app), lights, the alarm and its sensors, and "
            "chimes. Sign in with the email and password you use in the Ring app, then the code "
            "Ring sends you. Ring then gives the helper a sign-in of its own, so your password "
            "isn't kept.",
            setting::PushKey.Get().empty() ? "live view"
                                           : "live view, motion, rings and recordings"),
        .Icon = cards::Icon::Doorbell,
        .Drivers = {"ring"},
        .Fields = {{.Name = "email", .Label = "Email", .Type = Input::Email},
                   {.Name = "password", .Label = "Password", .Type = Input::Password}},
        .Submit =
            [world](const Context& context, int step, const cards::Submitted& form,
                    cards::Carried& carried) {
                return submit(context, world, step, form, carried);
            },
        .Status = Accounts.Status(world, linked, driver::LinkedNote),
    }};
}

}  // namespace tarnwel::ring
