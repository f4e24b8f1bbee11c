#pragma once

#include <functional>

#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// Changing the password, and signing out.
class Account {
public:
    // A new password unpairs all apps. `passwordSet` must then forget what they have sent.
    Account(Frame& frame, std::function<void()> passwordSet)
        : frame(frame), passwordSet(std::move(passwordSet)) {}

    http::Response Get(Visit& visit);
    http::Response Post(Visit& visit);

private:
    http::Response changePassword(Visit& visit);
    http::Response signOutEverywhere(Visit& visit);

    Frame& frame;
    const std::function<void()> passwordSet;
};

}  // namespace tarnwel::ui::pages
