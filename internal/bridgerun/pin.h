#pragma once

#include "internal/driver/table.h"

namespace tarnwel::bridgerun {

// "tarnwel-server bridge pin": prints the setup code and draws the QR code of the main bridge, or
// of a camera. A bridge that has none yet gets them here.
Result<void> RunCommand(const driver::Table& drivers, const driver::Call& call);

// Tells somebody who asks for a code in a folder where no server has run, such as that of another
// user, that it pairs with nothing.
void NoteUnusedFolder(const std::string& stateFolder, const Logf& logf);

}  // namespace tarnwel::bridgerun
