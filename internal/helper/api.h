#pragma once

#include <string>

#include "internal/helper/helper.h"
#include "internal/helper/kinds.h"
#include "platform/http/router.h"

namespace tarnwel::helper {

// The settings as a JSON API, for whoever knows the token. Nobody does when it is empty. The helper
// and its kinds must outlive the handler.
http::Handler newApi(const Helper& helper, kinds& all, const std::string& token);

}  // namespace tarnwel::helper
