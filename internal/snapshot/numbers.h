#pragma once

#include "internal/snapshot/snapshot.h"
#include "platform/crypto/random.h"

namespace tarnwel::snapshot {

// Controllers know accessories, endpoints and versions of lists by numbers that are never given out
// twice. A snapshot doesn't know which were given out after it was taken: here, as `earlier` tells
// (the files that the restore replaces), or on the computer that it comes from. So the restored
// files keep what `earlier` has given out, and new numbers begin some way above all those.
void continueNumbers(Snapshot& restored, const std::map<std::string, Bytes>& earlier,
                     crypto::Random& random = crypto::SystemRandom());

// Whether the file holds such numbers.
bool holdsNumbers(std::string_view path);

}  // namespace tarnwel::snapshot
