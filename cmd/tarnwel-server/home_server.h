#pragma once

#include "base/context.h"
#include "base/log.h"
#include "cmd/tarnwel-server/options.h"
#include "internal/ui/logs.h"

namespace tarnwel {

// Runs the server. Returns when a signal stops the program. Fails with errRestart when it must
// start again. `logs` gets every line that `logf` gets.
Result<void> serveHome(const Context& root, const options& options, ui::Logs& logs,
                       const Logf& logf);

}  // namespace tarnwel
