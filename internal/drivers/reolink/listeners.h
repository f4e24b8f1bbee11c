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

// Where sleeping cameras call in when they see motion (see alerts.h): the webhook, if a camera has
// a key, and the mail receiver. A port that is taken is logged, and costs only that way.
//
// Both end with the context; the destructor waits for that. The cameras must outlive it.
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
