#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/reolink/protocol/steering.h"
#include "platform/net/address.h"

// The saved cameras. A change takes effect at the next start.
namespace tarnwel::reolink {

// How a camera is reached. A running driver takes another one over: see NetDialer.
struct Access {
    std::string Address;   // last known
    std::string Password;  // of the administrator

    net::Address Addr() const;  // none if Address isn't valid
    bool operator==(const Access&) const = default;
};

struct Account {
    std::string UID;     // from the label; only for a battery camera, which is reached over UDP
    std::string Serial;  // or its hardware address; an older version saved zeros, too
    // Its key in Home. Set only if the camera was set up again in another way (by address or by
    // UID), which would change the key.
    std::string Key;
    reolink::Access Access;
    std::string Name;
    std::string Model;
    std::string Stream;  // for the live view: "mainStream", or "subStream" if empty

    // The three ways in which it reports motion.
    std::string Hook;  // key in the web address that it calls
    std::string Mail;  // mailbox that it writes to
    bool KeepAwake = false;

    bool OnMains = false;      // it has a UID, but no battery
    bool SecureVideo = false;  // offered to Home as an H.265 camera
    // The main stream's size and frame rate; 0 unless they differ from the defaults.
    int MainWidth = 0;
    int MainHeight = 0;
    int MainFPS = 0;
    std::vector<protocol::View> Views;

    std::string Label() const;  // what people see
    std::string DeviceKey() const;
    bool HasBattery() const { return !UID.empty(); }
    bool ShowsBattery() const { return HasBattery() && !OnMains; }
    bool Records() const { return !Hook.empty() || !Mail.empty() || KeepAwake || SecureVideo; }
    // Compares the UIDs, or the serial numbers if a UID is missing, or the addresses if an older
    // version saved no usable serial number.
    bool Same(const Account& other) const;
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"reolink"};

// How many cameras were set up since the start. The driver and the page share it.
struct SetUpCount {
    std::atomic<int> Value = 0;
};

// Saves a camera that was set up, and returns the saved record. If there was one, it keeps its
// place in the list, its key in Home, its choice of secure video, the size of its main stream and
// its views.
Result<Account> Put(const driver::World& world, const Account& camera);
// Returns the saved record of the same camera. Empty if there is none or the file can't be read.
Account Kept(const driver::World& world, const Account& camera);
// Finds a camera by its UID, serial number or name, as a person typed it. Fails if several have the
// name.
Result<Account> Find(const std::vector<Account>& saved, std::string_view typed);

// Edits the record of a camera that was loaded earlier, if there still is one. Returns whether the
// file changed.
Result<bool> Amend(const driver::World& world, const Account& camera,
                   const std::function<void(Account&)>& edit);

}  // namespace tarnwel::reolink
