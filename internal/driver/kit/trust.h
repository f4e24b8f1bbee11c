#pragma once

#include <functional>
#include <string>

#include "platform/tls/trust.h"

namespace tarnwel::driver {

// Trusts a device whose certificate is pinned. After that has changed, a person adds the device
// again: so another certificate is trusted as soon as it is the saved one. `saved` returns the saved
// fingerprint, or "" if there is none. The pin must outlive all users.
tls::Trust PinnedOrSaved(tls::Pin& pin, std::function<std::string()> saved);

}  // namespace tarnwel::driver
