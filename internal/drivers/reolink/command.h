#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/options.h"
#include "internal/driver/driver.h"
#include "internal/drivers/reolink/sessions.h"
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

// Internal.

// Parses the options of a verb that takes no other words. Fails with ErrHelp if they ask for help.
Result<void> parseOnlyOptions(const driver::Call& call, std::vector<Option> table);

Result<void> runProbe(const driver::Call& call, const Routes& routes);
// Runs a live view for 10 s like Home's, with the sharper picture (see source.cc). Writes its H.264
// to the file, and says all failures and a summary.
Result<void> probeSharper(const Context& context, const Dialer& dial, const std::string& file,
                          const Logf& say);

}  // namespace tarnwel::reolink
