#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/worker.h"
#include "internal/drivers/reolink/accessory.h"
#include "internal/drivers/reolink/mailin/server.h"
#include "platform/http/server.h"

namespace tarnwel::reolink {

// Receives the motion reports of sleeping cameras (see alerts.h): by webhook, if any camera has a
// key, and by mail. If a port is taken, that is logged and the other way still works.
//
// Both end with the context, and the destructor waits for them. The cameras must outlive it.
class Listeners {
public:
    Listeners(const Context& context, driver::World world, const std::vector<Accessory*>& cameras);

private:
    using table = std::map<std::string, Accessory*, std::less<>>;
    static table tableOf(const std::vector<Accessory*>& cameras, std::string Account::*key);

    Result<void> serveHooks(const Context& context);
    http::Response answerHook(http::Request request) const;
    Result<void> serveMail(const Context& context);
    bool known(const std::string& mailbox) const;
    void deliver(const mailin::Mail& mail) const;

    const driver::World world;
    const table byHook;
    const table byMailbox;

    std::optional<http::Server> hookServer;
    std::unique_ptr<net::TcpListener> mailListener;
    std::optional<Worker> mailServer;
};

}  // namespace tarnwel::reolink
