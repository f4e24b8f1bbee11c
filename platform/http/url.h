#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace tarnwel::http {

// The parts of an http or https address that say where a request goes.
struct Url {
    std::string Text;  // the whole address
    bool Secure = false;
    std::string Host;  // without brackets
    uint16_t Port = 0;
    std::string Target = "/";  // path and query
};

// `text` may be relative to the address `base`. Returns nothing unless it is http or https.
std::optional<Url> ParseUrl(const std::string& text, const std::string& base = "");

}  // namespace tarnwel::http
