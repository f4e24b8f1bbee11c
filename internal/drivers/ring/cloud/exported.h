#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/push/credentials.h"

namespace tarnwel::ring {

// A sign-in made by another program.
struct ExportedToken {
    std::string Refresh;
    std::string HardwareID;                 // may be empty
    std::optional<push::Credentials> Push;  // only when they are complete
};

// Takes a bare refresh token, or base64 of {"rt": token, "hid": hardware id, "pnc": credentials}.
ExportedToken ParseRefreshToken(std::string_view text);

}  // namespace tarnwel::ring
