#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "internal/home/state.h"
#include "internal/ui/history/recorder.h"
#include "internal/ui/pages/account.h"
#include "internal/ui/pages/add.h"
#include "internal/ui/pages/companion.h"
#include "internal/ui/pages/dashboard.h"
#include "internal/ui/pages/frame.h"
#include "internal/ui/pages/home.h"
#include "internal/ui/pages/hooks.h"
#include "internal/ui/pages/sign_in.h"

namespace tarnwel::ui::server {

// All pages, and the state that several of them share.
struct site {
    site(Config config, home::State& home) : Frame(std::move(config)), Home(home) {}

    pages::Frame Frame;
    home::State& Home;
    history::Recorder Graphs{Frame.Config, Home};

    pages::Account Account{Frame, [this] { passwordSet(); }};
    pages::Companion Companion{Frame, Home, [this] { Graphs.Save(); }};
    pages::Dashboard Dashboard{Frame, Graphs};
    pages::HomeTab HomeTab{Frame, Home, Graphs};
    pages::Hooks Hooks{Frame.Config};
    pages::Add Add{Frame};
    pages::SignIn SignIn{
        Frame,
        {.PasswordSet = [this] { passwordSet(); }, .SignedOut = [this] { Add.ForgetFlows(); }}};

private:
    // A new password unpairs the apps, so the home that they sent is forgotten.
    void passwordSet() {
        Home.Forget("");
        Graphs.Save();
    }
};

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
    std::function<http::Response(pages::Visit&)> Handle;
};

std::vector<route> routes(site& site);

}  // namespace tarnwel::ui::server
