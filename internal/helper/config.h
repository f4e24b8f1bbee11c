#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/log.h"
#include "base/result.h"
#include "internal/helper/counts.h"
#include "internal/helper/state.h"
#include "matter/dm/cluster.h"
#include "platform/zone/zone.h"

namespace tarnwel::helper {

inline constexpr ErrorKind ErrCantGrow{"helper: can't grow to that"};
inline constexpr ErrorKind ErrCountGiven{"helper: that count is set on the command line"};

// The address of the web page.
struct Where {
    std::string Host;  // the machine's name in the local network
    std::vector<std::string> Addresses;
    int WebPort = 0;      // 0: no web page
    std::string WebCert;  // the certificate's SHA-256 in hexadecimal; empty: plain HTTP
};

// The helper's settings and callbacks. A missing callback disables its feature.
struct Config {
    helper::Counts Counts;

    // Gets the whole state after each change, one call at a time, and begins to save it. It runs
    // under the helper's mutex, so it must not wait and must not call the helper.
    std::function<void(const helper::State& state)> OnSave;
    // Returns when all of that is on the disk.
    std::function<void()> Flush;
    // Creates the Groups cluster of an endpoint.
    std::function<std::shared_ptr<dm::Cluster>(std::function<bool()> identifying)> Groups;
    // Sends an alert's message to the household's phones.
    std::function<Result<void>(const Context& context, const std::string& message)> Notify;
    // The current address of the web page.
    std::function<helper::Where()> Where;
    // A home controller has written a code. With it, the home app can log in to the web page.
    std::function<void(const std::string& code)> OnPairCode;
    // The home app wants this many accessories after the next start. `option` is the name of the
    // command-line option. Fails with ErrCountGiven if the option is set there.
    std::function<Result<void>(const std::string& option, int count)> OnGrow;

    zone::Zone Location = zone::Zone::Local();         // decides when days begin
    std::string UniqueID;                              // the installation's id, up to 16 octets
    std::string Version;                               // the program's version
    std::string Page;                                  // about the helper, on its maker's site
    Duration AlertHold = std::chrono::seconds(10);     // how long an alert shows
    Duration StartedDelay = std::chrono::seconds(60);  // after it the started button is pressed
    tarnwel::Logf Logf;
};

}  // namespace tarnwel::helper
