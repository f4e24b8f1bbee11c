#pragma once

#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// The web addresses with which any device on the network can press one of the helper's buttons. The
// token in the address is the only secret, so a wrong one looks like a page that doesn't exist.
class Hooks {
public:
    explicit Hooks(const Config& config) : config(config), guesses(config.Clock) {}

    http::Response Post(Visit& visit);

private:
    const Config& config;
    Limiter guesses;  // separate, so that a device with an old address can't lock the owner out
};

}  // namespace tarnwel::ui::pages
