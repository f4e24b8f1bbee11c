#pragma once

#include "internal/driver/table.h"

namespace tarnwel::bridgerun {

// "tarnwel-server bridge pin": prints the setup code and draws the QR code of the main bridge, or
// of a camera. A new bridge gets its codes here.
Result<void> RunCommand(const driver::Table& drivers, const driver::Call& call);

// Warns that a code pairs with nothing when no server has run in this folder, such as that of
// another user.
void NoteUnusedFolder(const std::string& stateFolder, const Logf& logf);

}  // namespace tarnwel::bridgerun
