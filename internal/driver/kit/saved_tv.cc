/*
 * Holds what saved TVs have in common whatever their driver: their key, their JSON form, the check
 * of typed values, and the wake-up. Functions that take an Account work on the record, those that
 * take an Access on how the TV is reached.
 */
#include "internal/driver/kit/saved_tv.h"

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "platform/net/wake.h"

namespace tarnwel::driver::tv {

// A hand-edited address may have another notation.
std::string Account::Key() const {
    // Without an ID, 00:00:00:00:00:01 gives the key 000000000001.
    auto digits = net::MAC(Trim(MAC));
    std::erase(digits, ':');
    return ID.empty() ? digits : ID;
}

void Describe(json::Fields& fields, Account& tv, std::string_view token) {
    fields("id", tv.ID, json::OmitEmpty);
    fields("name", tv.Name, json::OmitEmpty);
    fields("ip", tv.IP);
    fields("mac", tv.MAC);
    fields(token, tv.Token, json::OmitEmpty);
    fields("fingerprint", tv.Fingerprint, json::OmitEmpty);
    fields("shown_macs", tv.ShownMACs, json::OmitEmpty);
}

Result<void> Check(Account& tv, std::string_view exampleIP, std::string_view exampleMAC) {
    tv.Name = Trim(tv.Name);
    tv.IP = Trim(tv.IP);
    if (!IsIP(tv.IP)) return Errorf("{} isn't an IP address like {}", Quote(tv.IP), exampleIP);
    const auto mac = net::TypedMAC(tv.MAC);
    if (mac.empty()) return Errorf("{} isn't a MAC address like {}", Quote(tv.MAC), exampleMAC);
    tv.MAC = mac;
    return {};
}

void ForgetAccess(Account& tv) {
    // Must come first: the key may be made from the MAC, which the next line clears.
    tv.ID = tv.Key();
    // Clears only the Access part; the name and the ID stay.
    static_cast<Access&>(tv) = {};
}

Result<void> Wake(const Access& tv) {
    return net::Wake(tv.MAC, net::Address::Parse(Trim(tv.IP)).value_or(net::Address()));
}

void LearnMAC(SavedAccess<Access>& access) {
    const auto seen = access->ShownMACs.empty() ? NeighborMAC(access->IP) : "";
    if (!seen.empty()) access.Learn([&](Access& known) { known.ShownMACs = {seen}; });
}

}  // namespace tarnwel::driver::tv
