#pragma once

#include <memory>

#include "base/context.h"
#include "internal/home/state.h"
#include "internal/ui/config.h"
#include "internal/ui/history/history.h"
#include "platform/http/router.h"

namespace tarnwel::ui::pages {
class Frame;
}

namespace tarnwel::ui::server {

// The web page: all its pages behind one handler. It has no socket of its own.
//
// Any thread may call it. Close whatever serves it before its destructor runs.
class Server {
public:
    // `home` is what the companion app has sent about the home. It must outlive the server.
    Server(Config config, home::State& home);
    ~Server();

    http::Response Handle(const Context& context, http::Request request) const;

    // Takes samples for the dashboard's graphs until the context ends, and then saves all graphs.
    // It needs a thread of its own.
    void Run(const Context& context);

    history::History& History();  // what the dashboard's graphs show

private:
    const std::unique_ptr<pages::Frame> frame;
    http::Router router;
};

}  // namespace tarnwel::ui::server
