#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/options.h"
#include "internal/driver/call.h"
#include "internal/drivers/reolink/dial.h"
#include "internal/drivers/reolink/setup/setup.h"

// "tarnwel-server reolink VERB". Unlike other drivers' verbs, each of these has options of its own.
namespace tarnwel::reolink {

// How the verbs connect to a camera. Tests replace these.
struct Routes {
    std::function<Dialer(const Account&)> To = [](const Account& saved) {
        return NetDialer(saved);
    };
    setup::Network Network;
};

Result<void> RunCommand(const driver::Call& call, const Routes& routes = {});

// Internal. The verb is the first of the call's words.

Result<void> runProbe(const driver::Call& call, const Routes& routes);
Result<void> runDump(const driver::Call& call, const Routes& routes);
Result<void> runBluetooth(const driver::Call& call, const Routes& routes);

// Returns the words after the options, or fails with ErrHelp.
Result<std::vector<std::string>> parseOptions(const driver::Call& call, std::vector<Option> table);
// The same for a verb without such words.
Result<void> parseOnlyOptions(const driver::Call& call, std::vector<Option> table);

// The options that select a saved camera.
struct cameraChoice {
    explicit cameraChoice(const driver::Call& call) : dir(call.DefaultDir) {}

    std::vector<Option> options();
    Result<Account> load(const driver::Call& call) const;

    std::string dir;
    std::string name;
};

}  // namespace tarnwel::reolink
