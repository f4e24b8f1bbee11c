#pragma once

#include <functional>
#include <string>

#include "internal/helper/helper.h"
#include "internal/helper/kinds.h"
#include "platform/http/router.h"

namespace tarnwel::helper {

// A JSON API for the settings. Clients need the token; an empty token disables the API. Changes are
// answered after `flush`. The helper and its kinds must outlive the handler.
http::Handler newApi(const Helper& helper, kinds& all, const std::string& token,
                     std::function<void()> flush);

}  // namespace tarnwel::helper
