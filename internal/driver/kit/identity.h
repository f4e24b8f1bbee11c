#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/text.h"
#include "base/utf8.h"
#include "platform/crypto/random.h"

namespace tarnwel::driver {

inline std::string RandomID() { return Hex(crypto::SystemRandom().Octets(6)); }  // twelve digits

// The saved record of the device that answered at `host`. The hardware address decides; without one
// on either side, the host does. A new device gets a record at the end with only an ID: the digits
// of the hardware address, or random ones.
template <class Record>
Record& RecordOf(std::vector<Record>& saved, const std::string& host, const std::string& mac) {
    auto same = mac.empty() ? saved.end() : std::ranges::find(saved, mac, &Record::MAC);
    if (same == saved.end()) {
        same = std::ranges::find_if(saved, [&](const Record& old) {
            return old.Host == host && (old.MAC.empty() || mac.empty());
        });
    }
    if (same != saved.end()) return *same;

    auto id = mac;
    std::erase(id, ':');
    while (id.empty() || std::ranges::count(saved, id, &Record::ID) > 0) id = RandomID();
    return saved.emplace_back(Record{.ID = id});
}

// After a power cut two devices may have swapped their addresses. The device that answers must not
// be taken for the saved one.
inline constexpr ErrorKind ErrStranger{"another device answers at its address"};

// Compares an identity that the device reports, such as its MAC, with the saved one. Succeeds if
// either is empty, since that proves nothing.
inline Result<void> CheckIdentity(std::string_view saved, std::string_view found) {
    if (saved.empty() || found.empty() || SameIgnoringCase(saved, found)) return {};
    return Detailed(ErrStranger, Format("{}, not {}", OneLine(found), saved));
}

}  // namespace tarnwel::driver
