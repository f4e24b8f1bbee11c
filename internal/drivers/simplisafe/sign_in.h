#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// The first half of a sign-in with OAuth's authorization code and PKCE (RFC 7636). SimpliSafe's
// page redirects to an address of its iOS app, which a computer's browser can't open. So a person
// copies that address, which contains the code, and pastes it here. Client::Exchange is the second
// half.
namespace tarnwel::simplisafe {

struct SignIn {
    std::string Address;   // for the browser
    std::string Verifier;  // keep it for Client::Exchange
};

SignIn StartSignIn();
std::string Challenge(std::string_view verifier);  // with the method S256

// Finds the code in an address or in a line that quotes one. Also accepts the code alone.
Result<std::string> CodeFrom(std::string_view pasted);

}  // namespace tarnwel::simplisafe
