#pragma once

#include <string>
#include <string_view>

#include "platform/http/message.h"

namespace tarnwel::http {

std::string BearerToken(const Request& request);  // of "Authorization: Bearer …"; "" without one

// Whether that is `token`, compared in constant time. An empty token lets nobody in.
bool HasBearer(const Request& request, std::string_view token);

}  // namespace tarnwel::http
