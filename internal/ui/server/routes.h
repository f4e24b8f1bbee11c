#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::server {

// Who may call a route.
enum class access : uint8_t {
    Anybody,
    Owner,  // with a session
    App,    // with the token of a paired companion app
};

struct route {
    std::string_view Pattern;  // in the syntax of http::Router
    access Who;
    size_t MaxBodySize;
    http::Response (*Handle)(pages::Frame& frame, pages::Visit& visit);
};

std::span<const route> routes();

}  // namespace tarnwel::ui::server
