#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/saved.h"
#include "platform/net/neighbors.h"

// Televisions are added with a typed hardware address, since only that can turn them on.
namespace tarnwel::driver::tv {

// Saves a TV that was added, and returns the saved record. An Account has an ID, a Name, an IP, a
// MAC, Credentials with a Fingerprint, and a Key, by which Home knows the TV.
//
// It replaces the saved TV with the same hardware address, and also one with the same IP address and
// certificate, whose hardware address was mistyped. The key stays, and the name unless a new one is
// given.
template <class Account>
Result<Account> Save(const World& world, const SavedList<Account>& list, Account tv) {
    const auto isSame = [&](const Account& saved) {
        const auto& certificate = saved.Credentials.Fingerprint;
        return net::MAC(Trim(saved.MAC)) == net::MAC(tv.MAC) ||
               (saved.IP == tv.IP && !certificate.empty() &&
                certificate == tv.Credentials.Fingerprint);
    };
    TRY(list.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        const auto same = std::ranges::find_if(saved, isSame);
        if (same == saved.end()) {
            while (std::ranges::count(saved, tv.Key(), &Account::Key) > 0) tv.ID = RandomID();
            saved.push_back(tv);
            return {};
        }
        if (tv.Key() != same->Key()) tv.ID = same->Key();
        if (tv.Name.empty()) tv.Name = same->Name;
        *same = tv;
        saved.erase(std::remove_if(same + 1, saved.end(), isSame), saved.end());
        return {};
    }));
    return tv;
}

// What to tell the person who typed a TV's hardware address: nothing if the TV reports it, or if
// the kernel has seen it at the TV's IP address.
std::string DoubtMAC(std::string_view typed, std::string_view ip, std::string_view reported = "");

}  // namespace tarnwel::driver::tv
