/*
 * Holds a reference to the frame, which must outlive it, and two callbacks through which its
 * handlers report a new password and a sign-out.
 */
#pragma once

#include <functional>

#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// Setting the first password, signing in and signing out.
class SignIn {
public:
    struct Events {
        // Both callbacks are called without a check, so neither may be empty.
        std::function<void()> PasswordSet;
        std::function<void()> SignedOut;
    };
    SignIn(Frame& frame, Events events) : frame(frame), events(std::move(events)) {}

    http::Response SetupPage(Visit& visit);
    http::Response SetupPost(Visit& visit);
    http::Response LoginPage(Visit& visit);
    http::Response LoginPost(Visit& visit);
    http::Response Logout(Visit& visit);

private:
    Frame& frame;
    const Events events;
};

}  // namespace tarnwel::ui::pages
