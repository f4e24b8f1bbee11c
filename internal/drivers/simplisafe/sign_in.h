#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// The first half of signing in, by OAuth's authorization code with PKCE (RFC 7636). SimpliSafe's
// page hands the code to the address of its iOS app, which a computer's browser can't open: so a
// person copies that address and brings it here. Client::Exchange is the second half.
namespace tarnwel::simplisafe {

struct SignIn {
    std::string Address;   // for the browser
    std::string Verifier;  // to be kept until the code comes
};

SignIn StartSignIn();
std::string Challenge(std::string_view verifier);  // by the method S256

// The code in an address, or in a line that quotes one; or a code alone.
Result<std::string> CodeFrom(std::string_view pasted);

}  // namespace tarnwel::simplisafe
