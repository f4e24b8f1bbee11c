/*
 * Adds UniFi Protect consoles and keeps the saved list free of duplicates. Link checks what was
 * typed, reads the console through a Client, and collects the cameras that belong to it. Inside
 * Accounts.Update it then calls Merge, which replaces older entries of the same console.
 * OnePerCamera does a similar clean-up on a list that is already saved. All three rely on
 * onlyOnce, where the first to add a camera gets it, so the order of the loops decides who wins.
 */
#include "internal/drivers/unifiprotect/account.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "platform/net/host_port.h"

namespace tarnwel::unifiprotect {
namespace {

constexpr std::string_view incomplete =
    "the console's address, a username and a password are needed";

// Returns a host with or without a port. The person may have typed a browser's whole address.
Result<std::string> checkAddress(std::string_view typed) {
    auto text = Trim(typed);
    for (const std::string_view scheme : {"https://", "http://"}) {
        if (text.starts_with(scheme)) text.remove_prefix(scheme.size());
    }
    text = text.substr(0, text.find('/'));
    // Takes the brackets off a bare IPv6 address. With a port behind it, the text doesn't end in a
    // bracket, and SplitHostPort gets it whole.
    if (text.starts_with('[') && text.ends_with(']')) text = text.substr(1, text.size() - 2);

    const auto parts = net::SplitHostPort(text);
    // Without a valid port, the whole text has to pass as a host.
    if (!parts || !net::ParsePort(parts->Port)) return driver::CheckHost(text, incomplete);
    TRY(const auto host, driver::CheckHost(parts->Host, incomplete));
    return net::JoinHostPort(host, parts->Port);
}

// Only a refused sign-in and a changed certificate get advice of their own. Other errors keep
// their text, with the address before it.
Error explain(const Error& error, const std::string& address) {
    if (Is(error, ErrRefused)) {
        return Error(
            "the console refused the username or password; use a local user made on the "
            "console, not a Ubiquiti cloud account");
    }
    if (Is(error, ErrCertificate)) {
        return Error(
            "the console's certificate isn't the one it had when it was added; remove it "
            "and add it again if you replaced it");
    }
    return Wrap("couldn't read UniFi Protect on " + address, error);
}

Device saved(const Camera& camera) {
    return {.ID = camera.ID,
            .Name = OneLine(camera.Name),
            .Mac = camera.Mac,
            .Model = OneLine(camera.MarketName.empty() ? camera.Type : camera.MarketName),
            .Firmware = camera.Firmware,
            .Doorbell = camera.Doorbell()};
}

// Accepts each camera once, and none without an id.
class onlyOnce {
public:
    // `seen` doesn't depend on `to`, so one object can also keep cameras unique across the lists
    // of several accounts.
    bool Add(std::vector<Device>& to, const Device& camera) {
        if (camera.ID.empty() || !seen.insert(camera.ID).second) return false;
        to.push_back(camera);
        return true;
    }
    bool Has(const Device& camera) const { return seen.contains(camera.ID); }

private:
    std::set<std::string> seen;
};

}  // namespace

void Describe(json::Fields& fields, Device& device) {
    fields("id", device.ID);
    fields("name", device.Name, json::OmitEmpty);
    fields("mac", device.Mac, json::OmitEmpty);
    fields("model", device.Model, json::OmitEmpty);
    fields("firmware", device.Firmware, json::OmitEmpty);
    fields("doorbell", device.Doorbell, json::OmitEmpty);
}

void Describe(json::Fields& fields, Account& account) {
    fields("address", account.Address);
    fields("username", account.Username);
    fields("password", account.Password);
    fields("pin", account.Pin, json::OmitEmpty);
    fields("added", account.Added, json::OmitEmpty);
    fields("console", account.Console, json::OmitEmpty);
    fields("cameras", account.Cameras, json::OmitEmpty);
}

Result<Account> Link(const Context& context, const driver::World& world, const Access& typed,
                     const std::function<void(const std::string&)>& found) {
    Account account;
    account.Username = Trim(typed.Username);
    account.Password = typed.Password;
    if (account.Username.empty() || account.Password.empty()) return Error(std::string(incomplete));
    TRY(account.Address, checkAddress(typed.Address));
    TRY(const auto before, Accounts.Load(world));
    // The pin must be in the account before the client is made from it, so that a console that is
    // added again is held to its known certificate.
    for (const auto& saved : before) {
        if (SameIgnoringCase(saved.Address, account.Address)) account.Pin = saved.Pin;
    }

    Client client(world, account);
    const auto bootstrap = client.Bootstrap(context);
    if (!bootstrap) return explain(bootstrap.error(), account.Address);
    account.Pin = client.LearnPin();
    account.Added = driver::RandomID();
    account.Console = OneLine(bootstrap->NVR.Name);

    onlyOnce cameras;
    std::set<std::string> foreign;
    for (const auto& camera : bootstrap->Cameras) {
        // Cameras of other consoles are remembered, because an older entry may still list them.
        if (!camera.BelongsToConsole()) {
            foreign.insert(camera.ID);
            continue;
        }
        const auto device = saved(camera);
        // Add comes first in the condition, so the camera is saved even if nobody wants the lines.
        if (!cameras.Add(account.Cameras, device) || !found) continue;
        found(OneLine(Format("{} {}: {}, {}", LowerCase(device.Kind()), device.Label(),
                             device.Model, camera.IsConnected ? "online" : "offline")));
    }
    TRY(Accounts.Update(world, [&](std::vector<Account>& list) -> Result<void> {
        // Merge may bring back foreign cameras from the entry it replaces, so they are removed
        // after it. The result is copied here because `merged` points into the list.
        auto& merged = Merge(list, account);
        std::erase_if(merged.Cameras, [&](const Device& one) { return foreign.contains(one.ID); });
        account = merged;
        return {};
    }));
    return account;
}

Account& Merge(std::vector<Account>& saved, Account found) {
    onlyOnce cameras;
    // Refills the list without repeated cameras and notes their ids for the comparison below.
    for (const auto& camera : std::exchange(found.Cameras, {})) cameras.Add(found.Cameras, camera);

    const auto stays = [&](const Account& old) {
        return !SameIgnoringCase(old.Address, found.Address) &&
               std::ranges::none_of(old.Cameras, [&](const auto& one) { return cameras.Has(one); });
    };
    // This must be finished before the loop adds more ids to `cameras`, or a camera taken over
    // from one console could draw in another. The consoles that stay keep their order.
    const auto replaced = std::stable_partition(saved.begin(), saved.end(), stays);
    // Goes from the last replaced console to the first, so the later entry of a camera wins. With
    // P{1,2}, Q{3} and R{2,4} saved, finding F{2} leaves Q{3} and F{2,4,1}.
    for (auto old = saved.end(); old != replaced;) {
        for (const auto& camera : (--old)->Cameras) cameras.Add(found.Cameras, camera);
    }
    saved.erase(replaced, saved.end());
    return saved.emplace_back(std::move(found));
}

std::vector<Account> OnePerCamera(std::vector<Account> saved) {
    onlyOnce cameras;
    // Starts at the end to give the last console the first claim: P{1,2} and Q{2,3} become P{1}
    // and Q{2,3}. A console that loses all its cameras stays in the list.
    for (auto account = saved.rbegin(); account != saved.rend(); ++account) {
        for (const auto& camera : std::exchange(account->Cameras, {})) {
            cameras.Add(account->Cameras, camera);
        }
    }
    return saved;
}

}  // namespace tarnwel::unifiprotect
