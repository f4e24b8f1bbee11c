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
    // Those that the network and the TV itself showed once it had answered. A Wi-Fi repeater shows
    // its own MAC for all devices behind it.
    std::vector<std::string> ShownMACs;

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

// Finds the saved record of a TV that is added. The hardware address decides. If no record has it,
// it may correct a mistyped one: that of the TV at the same IP address that has shown it.
template <class TV>
auto Find(std::vector<TV>& saved, const TV& added) {
    const auto mac = net::MAC(added.MAC);
    const auto same =
        std::ranges::find(saved, mac, [](const TV& tv) { return net::MAC(Trim(tv.MAC)); });
    if (same != saved.end()) return same;
    return std::ranges::find_if(saved, [&](const TV& tv) {
        return tv.IP == added.IP && std::ranges::count(tv.ShownMACs, mac) > 0;
    });
}

// Saves a TV that was added in place of its old record, and returns the saved one. The key stays,
// and the name unless a new one is given.
template <class TV>
Result<TV> Save(const World& world, const SavedList<TV>& list, TV tv) {
    TRY(list.Update(world, [&](std::vector<TV>& saved) -> Result<void> {
        const auto same = Find(saved, tv);
        if (same == saved.end()) {
            while (std::ranges::count(saved, tv.Key(), &TV::Key) > 0) tv.ID = RandomID();
            saved.push_back(tv);
            return {};
        }
        if (tv.Key() != same->Key()) tv.ID = same->Key();
        if (tv.Name.empty()) tv.Name = same->Name;
        *same = tv;
        return {};
    }));
    return tv;
}

// Learns Access::ShownMACs, if there is none yet. Call it once the TV has accepted us: until then
// the kernel may remember an older neighbour.
void LearnMAC(SavedAccess<Access>& access);

// What to tell the person who typed the hardware address of a TV that was saved: nothing if it was
// also shown. One that was shown for another TV, too, is a Wi-Fi repeater's, and isn't proposed.
template <class TV>
std::string DoubtMAC(const World& world, const SavedList<TV>& list, const TV& tv) {
    auto shown = tv.ShownMACs;
    if (std::ranges::count(shown, net::MAC(tv.MAC)) > 0) return "";
    for (const auto& other : list.Load(world).value_or(std::vector<TV>())) {
        if (other.IP == tv.IP) continue;
        for (const auto& mac : other.ShownMACs) std::erase(shown, mac);
    }
    if (shown.empty()) return "";
    return Format(
        "The TV's MAC address seems to be {}, not {}. If Home can't turn the TV on, add it again "
        "with that one. Behind a Wi-Fi repeater, the one you typed is right if the TV's settings "
        "show it.",
        shown[0], net::MAC(tv.MAC));
}

}  // namespace tarnwel::driver::tv
