#pragma once

#include <memory>
#include <string>

#include "cmd/tarnwel-server/home_bridge.h"
#include "cmd/tarnwel-server/update.h"
#include "internal/discover/runner.h"
#include "internal/home/codes.h"
#include "internal/home/state.h"
#include "internal/ui/server/server.h"
#include "internal/webtls/webtls.h"
#include "platform/http/server.h"
#include "platform/net/tcp.h"

namespace tarnwel {

// What the web page and the settings API need before they are served. The helper uses it too.
struct webAccess {
    // The ports are taken before any HomeKit server starts, which may have been given the same one
    // on the page.
    Result<void> Open(core& shared);

    std::unique_ptr<net::TcpListener> apiPort;  // until the settings API is served
    std::string apiAddress;                     // where it listens; "" without it

    // These three are missing without the page.
    std::unique_ptr<net::TcpListener> pagePort;  // until the page is served
    std::unique_ptr<ui::Store> store;
    std::unique_ptr<webtls::Certificate> certificate;  // without it the page is plain HTTP only

    home::Codes pairCodes;
    home::State home;  // as the companion app has sent it
};

// The search for devices on the network, or null if it is off.
std::unique_ptr<discover::Runner> searchNetwork(core& shared);

// The settings API, or null if it is off. `search` may be null.
std::unique_ptr<http::Server> serveApi(core& shared, webAccess& access, helper::Helper& helper,
                                       discover::Runner* search);

// The running web page, with the update check behind it.
class webPage {
public:
    // `search` may be null.
    webPage(core& shared, webAccess& access, matterSide& matter, const homekitSide& homekit,
            ui::Logs& logs, discover::Runner* search);

private:
    ui::Config config(ui::Logs& logs, discover::Runner* search) const;
    ui::Status status(const std::string& zoneName) const;

    core& shared;
    webAccess& access;
    matterSide& matter;
    const homekitSide& homekit;

    const std::unique_ptr<updater> updates;  // may be missing
    Worker checking;
    ui::server::Server pages;
    Worker graphs;  // ends after the last request, so that it saves the request's data
    http::Server web;
};

}  // namespace tarnwel
