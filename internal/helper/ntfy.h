#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/context.h"
#include "base/result.h"
#include "platform/http/client.h"

namespace tarnwel::helper {

// Posts messages to an ntfy topic, from where the household's phones get them. Whoever knows the
// topic's address can read them, so it stands in no error.
struct Ntfy {
    std::string URL;
    std::string Token;                     // may be empty
    std::shared_ptr<http::Client> Client;  // without redirects

    // With a client of its own.
    static Ntfy To(std::string url, std::string token);

    Result<void> Notify(const Context& context, const std::string& message) const;
};

}  // namespace tarnwel::helper
