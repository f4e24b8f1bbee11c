#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/saved_access.h"
#include "platform/net/neighbors.h"

// Televisions are added with a typed hardware address, since only that can turn them on.
namespace tarnwel::driver::tv {

// How a TV is reached.
struct Access {
    std::string IP;
    std::string MAC;          // turns it on
    std::string Token;        // issued by the TV when its owner accepted us; may be empty
    std::string Fingerprint;  // of the TV's certificate; may be empty

    bool operator==(const Access&) const = default;
};

// A saved TV. Each driver has an Account of its own on top of it.
struct Account : Access {
    std::string Name;
    std::string ID;  // may be empty

    std::string Key() const;  // the ID, or else the digits of the MAC; Home knows the TV by it
};

// `token` names that member.
void Describe(json::Fields& fields, Account& tv, std::string_view token);

// Checks a typed or saved TV, and puts it into the form to save. The examples end the errors.
Result<void> Check(Account& tv, std::string_view exampleIP, std::string_view exampleMAC);

// For driver::Entries: a running driver takes over the whole Access.
void ForgetAccess(Account& tv);

// Broadcasts the packet that turns a TV on.
Result<void> Wake(const Access& tv);

// Saves a TV that was added, and returns the saved record.
//
// It replaces the saved TV with the same hardware address, and also one with the same IP address and
// certificate, whose hardware address was mistyped. The key stays, and the name unless a new one is
// given.
template <class TV>
Result<TV> Save(const World& world, const SavedList<TV>& list, TV tv) {
    const auto isSame = [&](const TV& saved) {
        return net::MAC(Trim(saved.MAC)) == net::MAC(tv.MAC) ||
               (saved.IP == tv.IP && !saved.Fingerprint.empty() &&
                saved.Fingerprint == tv.Fingerprint);
    };
    TRY(list.Update(world, [&](std::vector<TV>& saved) -> Result<void> {
        const auto same = std::ranges::find_if(saved, isSame);
        if (same == saved.end()) {
            while (std::ranges::count(saved, tv.Key(), &TV::Key) > 0) tv.ID = RandomID();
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
