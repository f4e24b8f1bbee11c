#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/reolink/protocol/steering.h"
#include "platform/net/address.h"

// What is saved of each camera. A change takes effect at the next start.
namespace tarnwel::reolink {

struct Account {
    std::string UID;  // from the label; only a battery camera has one, and is reached over UDP
    std::string Serial;
    std::string
        Key;  // in Home, if it was set up again in another way: over the network, by its UID
    std::string Address;  // where it was last found
    std::string Name;
    std::string Model;
    std::string Password;  // of "admin"
    std::string Stream;    // that the live view shows: "mainStream", or "subStream" if empty

    // The three ways to hear of its motion.
    std::string Hook;  // the key in the web address that it calls
    std::string Mail;  // the mailbox that it writes to
    bool KeepAwake = false;

    bool SecureVideo = false;  // offered to Home as an H.265 camera
    int MainWidth = 0;         // of the main stream; 0 until it has been seen to differ
    int MainHeight = 0;
    int MainFPS = 0;
    std::vector<protocol::View> Views;

    std::string Label() const;  // what people see
    std::string DeviceKey() const;
    net::Address Addr() const;  // none when Address isn't one
    bool HasBattery() const { return !UID.empty(); }
    bool Records() const { return !Hook.empty() || !Mail.empty() || KeepAwake || SecureVideo; }
    // By the UIDs, or by the serial numbers when one of them is missing.
    bool Same(const Account& other) const;
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"reolink"};

// Saves a camera that was set up. One that is saved already keeps its place, its key in Home, its
// choice of secure video, the size of its main stream and, unless there are new ones, its views.
Result<void> Put(const driver::World& world, const Account& camera);
// What is saved of the same camera; empty when there is nothing, or the file can't be read.
Account Kept(const driver::World& world, const Account& camera);
// The one with this UID, serial number or name, as a person typed it. Fails when several have the
// name.
Result<Account*> Find(std::vector<Account>& saved, std::string_view typed);

// Changes what is saved of the same camera, if anything still is. Says whether that changed the
// file.
Result<bool> Amend(const driver::World& world, const Account& camera,
                   const std::function<void(Account&)>& edit);

}  // namespace tarnwel::reolink
