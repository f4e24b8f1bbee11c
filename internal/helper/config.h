#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "base/context.h"
#include "base/log.h"
#include "base/result.h"
#include "internal/helper/counts.h"
#include "internal/helper/state.h"
#include "internal/helper/where.h"
#include "matter/dm/cluster.h"
#include "platform/zone/zone.h"

namespace tarnwel::helper {

inline constexpr ErrorKind ErrCantGrow{"helper: can't grow to that"};
inline constexpr ErrorKind ErrCountGiven{"helper: that count is set on the command line"};

// What the helper is made of. Callbacks that are left out switch off what they serve.
struct Config {
    helper::Counts Counts;

    // Gets the whole state after each change, one call after another. It runs under the helper's
    // mutex, so it only takes note, and must not call the helper.
    std::function<void(const helper::State& state)> OnSave;
    // Follows OnSave with no lock held, before anybody hears of the change. It may wait for the
    // disk, but not within a timer (after a fade or a timed off) or a controller's request, whose
    // answer waits instead.
    std::function<void()> Flush;
    // Makes the Groups cluster of an endpoint.
    std::function<std::shared_ptr<dm::Cluster>(std::function<bool()> identifying)> Groups;
    // Sends an alert's message to the household's phones.
    std::function<Result<void>(const Context& context, const std::string& message)> Notify;
    // Where the web page is now.
    std::function<helper::Where()> Where;
    // A home controller wrote a code with which the web page is to let the home app in.
    std::function<void(const std::string& code)> OnPairCode;
    // The home app wants this many accessories from the next start on. `option` is the count's name
    // on the command line; ErrCountGiven when it stands there.
    std::function<Result<void>(const std::string& option, int count)> OnGrow;

    zone::Zone Location = zone::Zone::Local();         // in which days begin
    std::string UniqueID;                              // of this installation, up to 16 octets
    std::string Version;                               // of the program
    std::string Page;                                  // about the helper, on its maker's site
    Duration AlertHold = std::chrono::seconds(10);     // how long an alert shows
    Duration StartedDelay = std::chrono::seconds(60);  // until the started button is pressed
    tarnwel::Logf Logf;
};

}  // namespace tarnwel::helper
