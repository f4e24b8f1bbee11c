/*
 * Checks what a person typed about a console and stores it as a saved record. Link brings the ID
 * and the address into one normal form first, so that its search for an earlier record compares
 * like with like. It checks the ID before the address, so an input with both wrong reports the ID.
 */
#include "internal/drivers/xbox/account.h"

#include <algorithm>

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "platform/net/host_port.h"

namespace tarnwel::xbox {
namespace {

constexpr size_t liveIDLength = 16;
constexpr std::string_view defaultPort = "5050";

Result<std::string> checkLiveID(std::string_view typed) {
    auto id = UpperCase(Trim(typed));
    if (id.size() != liveIDLength) {
        return Error("the live ID has 16 letters and digits, such as FD00123456789ABC");
    }
    const auto fits = [](char c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z'); };
    if (!std::ranges::all_of(id, fits)) return Error("the live ID has only letters and digits");
    return id;
}

Result<std::string> checkAddress(std::string_view typed) {
    const auto text = Trim(typed);
    // Text that doesn't split counts as a host alone: "fe80::1" gets the default port and becomes
    // "[fe80::1]:5050".
    const auto [host, port] = net::SplitHostPort(text).value_or(net::HostPort{text, defaultPort});
    // A space inside, as in "den :5050", survives the outer Trim, so the host is also compared
    // with its trimmed self.
    if (host != Trim(host) || !driver::CheckHost(host, "") || !net::ParsePort(port)) {
        return Error(Quote(text) + " isn't an address such as 192.168.1.40");
    }
    return net::JoinHostPort(host, port);
}

}  // namespace

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("name", account.Name, json::OmitEmpty);
    fields("address", account.Address);
}

Result<Account> Link(const driver::World& world, Account typed) {
    TRY(typed.ID, checkLiveID(typed.ID));
    TRY(typed.Address, checkAddress(typed.Address));
    return Accounts.Put(
        world, typed, [&](const Account& saved) { return saved.ID == typed.ID; },
        [](Account& fresh, const Account& saved) {
            if (fresh.Name.empty()) fresh.Name = saved.Name;
        });
}

}  // namespace tarnwel::xbox
