#pragma once

#include "internal/snapshot/snapshot.h"
#include "platform/crypto/random.h"

namespace tarnwel::snapshot {

// Controllers identify accessories, endpoints and versions of lists by numbers that are never used
// twice. A snapshot doesn't know the numbers from after it was taken, neither those of this
// computer nor those of the computer that it comes from. So the restored files keep the numbers in
// `earlier` (the files that the restore replaces), and new numbers start well above all of them.
void continueNumbers(Snapshot& restored, const std::map<std::string, Bytes>& earlier,
                     crypto::Random& random = crypto::SystemRandom());

// Whether the file contains such numbers.
bool holdsNumbers(std::string_view path);

// Stops the timers that ran when the snapshot was taken: however old it is, they would end now.
void stopTimers(Snapshot& restored);

}  // namespace tarnwel::snapshot
