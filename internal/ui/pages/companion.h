#pragma once

#include <functional>

#include "internal/home/state.h"
#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// The API of the companion app, which sends the home to the helper. The app pairs once, with the
// page's password or with a code that it has just written over Matter, and gets a bearer token.
class Companion {
public:
    static constexpr size_t MaxPairingSize = 4 << 10;
    static constexpr size_t MaxHomeSize = 2 << 20;
    static constexpr size_t MaxChangesSize = 256 << 10;

    // `homeForgotten` must delete the home's history from the disk too.
    Companion(Frame& frame, home::State& home, std::function<void()> homeForgotten)
        : frame(frame), home(home), homeForgotten(std::move(homeForgotten)) {}

    http::Response Pair(Visit& visit);
    // Lets a paired app open the page in a browser that is then signed in. Unpairing the app ends
    // that session.
    http::Response SignIn(Visit& visit);

    // These need a visit whose Sender is known.
    http::Response PutHome(Visit& visit);
    http::Response PostChanges(Visit& visit);
    http::Response Unpair(Visit& visit);
    static http::Response Unauthorized();  // the answer to any other visit

private:
    struct pairingRequest;

    http::Response pair(const pairingRequest& request, const std::string& client);
    bool proves(const pairingRequest& request) const;
    void forgetHomeOfUnpairedApp();

    Frame& frame;
    home::State& home;
    const std::function<void()> homeForgotten;
};

}  // namespace tarnwel::ui::pages
