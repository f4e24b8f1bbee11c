/*
 * Runs the `ring` command. Both ways of logging in and the `devices` verb end in `takeInventory`,
 * which saves the account's devices and prints them, while `list` shows what is already saved. The
 * options fill two variables that the verbs read when they run. One time limit covers the whole
 * command, and errors travel back through `TRY` to `runCommand`'s caller.
 */
#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "base/utf8.h"
#include "internal/drivers/ring/driver.h"
#include "internal/drivers/ring/inventory.h"

namespace tarnwel::ring {
namespace {

using driver::Call;
using driver::World;

constexpr auto timeLimit = std::chrono::minutes(3);  // typing included
// The first sign-in is tried without a code, so up to four `Login` calls are made for one
// password.
constexpr int maxCodes = 3;

std::string itemLine(const Item& item) {
    // The kind is padded to 15 characters so that the names line up: "chime" gets ten spaces and
    // then the separating one. `OneLine` keeps a name with a line break from splitting the row.
    return Format("  {:<15} {}", item.Kind, OneLine(item.Name));
}

Result<void> takeInventory(const Call& call, const World& world, const std::string& email,
                           Client& client) {
    // Nothing is printed until the inventory is saved. If this fails, a login that was saved
    // before it stays saved.
    TRY(const auto items, SaveInventory(call.Ctx, world, email, client));
    for (const auto& item : items) call.Say(itemLine(item));
    call.Say(
        Format("saved {} Ring accessories; restart tarnwel-server -bridge to show them in Home",
               items.size()));
    return {};
}

Result<void> loginWithToken(const Call& call, const World& world, std::string_view email) {
    const auto token = call.Console.ReadPassword(call.Ctx, "Ring refresh token: ");
    // Only a cut line ends the command here. After any other failure an empty token goes on to
    // `LinkToken`, which refuses it with "no refresh token given".
    if (!token && Is(token.error(), ErrLineCut)) return token.error();
    TRY(const auto linked, LinkToken(call.Ctx, world, token.value_or(""), email));
    if (linked.TookPush) call.Say("Took over the push registration (dings and motion).");
    call.Say(Format("Logged in to Ring as {} with the refresh token.", OneLine(linked.Email)));
    // Uses the email that `LinkToken` returned, since -email may be empty with a token.
    return takeInventory(call, world, linked.Email, *linked.Client);
}

// Asks again after an empty line.
Result<std::string> readCode(const Call& call) {
    for (;;) {
        const auto line = call.Console.ReadSecretLine(call.Ctx, "Code: ");
        // This error gets a text that speaks of a code. Other errors, such as the end of the time
        // limit, are returned as they are.
        if (!line && Is(line.error(), ErrNoPassword)) return Error("no code given");
        if (!line) return line.error();
        if (!Trim(*line).empty()) return std::string(Trim(*line));
    }
}

Result<void> askAndSignIn(const Call& call, Client& client, const std::string& email) {
    TRY(const auto password, call.Console.ReadPassword(call.Ctx, "Ring password: "));
    auto outcome = client.Login(call.Ctx, email, password, "");
    // With the codes 1, 2 and 3 all wrong, the third failure leaves `codes` at 3. The loop then
    // ends and the last error is returned without a fourth prompt.
    for (int codes = 0; !outcome && codes < maxCodes; codes++) {
        if (const auto* wanted = As<CodeWanted>(outcome.error())) {
            call.Say(Format("Ring sent a verification code. Enter {}.", wanted->Prompt));
        } else if (Is(outcome.error(), ErrWrongCode)) {
            call.Say("That code was wrong.");
        } else {
            // A refused password or a failed request can't be mended by a code, so its error is
            // returned at once.
            break;
        }
        TRY(const auto code, readCode(call));
        outcome = client.Login(call.Ctx, email, password, code);
    }
    return outcome;
}

Result<void> login(const Call& call, const World& world, std::string_view typedEmail) {
    const std::string email(Trim(typedEmail));
    if (email.empty()) return Error("-email is needed");
    // An account that is already saved keeps its hardware ID, also if the email is typed in
    // another case.
    TRY(const auto hardwareID, HardwareIDFor(world, email));
    const auto client = SignInClient(world, hardwareID);
    TRY(askAndSignIn(call, *client, email));
    // Comes after the sign-in, so a failed one changes nothing in the accounts, and before the
    // inventory, so a failed listing doesn't cost the login.
    TRY(SaveLogin(world, email, *client));
    call.Say("Logged in.");
    return takeInventory(call, world, email, *client);
}

Result<void> devices(const Call& call, const World& world, std::string_view email) {
    TRY(const auto saved, Accounts.Load(world));
    if (email.empty() && saved.size() > 1) {
        return Error("more than one Ring account; say which with -email");
    }
    // Without -email at most one account is left here, and the first match is the right one. `Is`
    // ignores case, so "B" finds "b".
    for (const auto& account : saved) {
        if (!email.empty() && !account.Is(email)) continue;
        // The pointer from `OwnClient` is a temporary that lives until the end of this statement,
        // so the client is there for the whole inventory.
        return takeInventory(call, world, account.Email, *OwnClient(world, account));
    }
    return Error(
        "no Ring account saved; run tarnwel-server ring login -email ..., or "
        "add Ring on the web page");
}

void show(const Call& call, const Account& account) {
    call.Say(OneLine(account.Email));
    for (const auto& item : account.Items) {
        call.Say(itemLine(item) + (item.Hidden ? " (not in Home)" : ""));
    }
}

}  // namespace

Result<void> runCommand(const Call& unlimited) {
    // Must stay alive until `Run` returns, because the copied call's context comes from it.
    const Scope limited(unlimited.Ctx, timeLimit);
    Call call = unlimited;
    call.Ctx = limited;

    std::string email;
    bool withToken = false;
    const driver::Command command{
        .Name = "ring",
        .Options =
            {
                {"email", &email, "the Ring account's email (default: the only one saved)"},
                {"token", &withToken,
                 "with login: read a ring-client-api refresh token from stdin instead of the "
                 "password and code"},
            },
        .Verbs =
            {
                {"login",
                 [&](const World& world) {
                     // Decided when the verb runs, after the options have been parsed. Both
                     // functions share one signature.
                     return (withToken ? loginWithToken : login)(call, world, email);
                 }},
                {"devices", [&](const World& world) { return devices(call, world, email); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "ring login, ring devices or ring list",
        .Unknown =
            [](const std::string& verb) {
                return Format("unknown command ring {}: login, devices, list", verb);
            },
    };
    return command.Run(call);
}

}  // namespace tarnwel::ring
