#pragma once

#include <string>
#include <string_view>

namespace tarnwel::ratgdo {

// What a person has set for the board's web server. Both are empty if it asks for nothing.
struct Login {
    std::string User;
    std::string Password;
};

// Answers a server's challenge ("WWW-Authenticate") with the value of "Authorization" for this
// request: Digest (RFC 7616) if the server asks for it, otherwise Basic. `nonce` is any text of
// ours, and new for each request.
std::string Authorization(const Login& login, std::string_view challenge, std::string_view method,
                          std::string_view path, std::string_view nonce);

}  // namespace tarnwel::ratgdo
