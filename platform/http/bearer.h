#pragma once

#include <string>
#include <string_view>

#include "platform/http/message.h"

namespace tarnwel::http {

std::string BearerToken(const Request& request);  // the token of "Authorization: Bearer …", or ""

// Whether the request's token is `token`, compared in constant time. An empty `token` matches
// nobody.
bool HasBearer(const Request& request, std::string_view token);

}  // namespace tarnwel::http
