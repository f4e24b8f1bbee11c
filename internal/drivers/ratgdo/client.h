#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "internal/driver/world.h"
#include "internal/drivers/ratgdo/events.h"
#include "internal/drivers/ratgdo/login.h"
#include "platform/http/client.h"

namespace tarnwel::ratgdo {

inline constexpr ErrorKind ErrPassword{"ratgdo: the board wants its web password"};

struct BoardInfo {
    std::string MAC;  // in the board's format
    std::string Firmware;
    std::vector<std::string> Features;  // kinds of entity that only some boards have
};

// A board's web server. Any thread may call it.
class Client {
public:
    // `mayCommand` is called when the connection for a command is open, before the command is sent.
    Client(const driver::World& world, std::string host, ratgdo::Login login,
           std::function<Result<void>()> mayCommand = {});

    Result<void> Command(const Context& context, const Entity& entity,
                         std::string_view action) const;
    // Reads the event stream, which begins with the state of every entity. Returns why it ended.
    Error Events(const Context& context, const Handlers& handlers) const;
    // Fails with driver::ErrStranger if the board has another hardware address.
    Result<void> Confirm(const Context& context, const std::string& mac) const;
    // Listens until the board has reported everything. Fails unless it has a door.
    Result<BoardInfo> Probe(const Context& context) const;

private:
    http::ClientRequest request(std::string method, const std::string& path) const;
    // Sends the request, and once more if the board refuses it with a challenge.
    template <class Send>
    auto ask(const std::string& method, const std::string& path, const Send& send) const;

    const std::string host;
    const ratgdo::Login login;
    mutable Mutex mutex;
    mutable std::string challenge GUARDED_BY(mutex);  // the board's last one
    const std::unique_ptr<http::Client> web;
    const std::unique_ptr<http::Client> commands;
};

}  // namespace tarnwel::ratgdo
