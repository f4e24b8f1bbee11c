#pragma once

#include <memory>
#include <string>

#include "base/context.h"
#include "base/result.h"
#include "platform/http/client.h"

namespace tarnwel::helper {

// Posts messages to an ntfy topic, which sends them to the household's phones. Everybody who knows
// the topic's address can read them, so no error contains it.
struct Ntfy {
    std::string URL;
    std::string Token;                     // may be empty
    std::shared_ptr<http::Client> Client;  // must not follow redirects

    // Creates its own client.
    static Ntfy To(std::string url, std::string token);

    Result<void> Notify(const Context& context, const std::string& message) const;
};

}  // namespace tarnwel::helper
