#pragma once

#include <memory>
#include <string>
#include <vector>

#include "internal/driver/world.h"
#include "internal/drivers/sonos/document.h"
#include "platform/http/client.h"

namespace tarnwel::sonos {

inline constexpr Duration RequestTimeout = std::chrono::seconds(5);

std::unique_ptr<http::Client> NewWebClient(const driver::World& world);  // with the limit above

// The code of a SOAP fault. Find it with As.
struct UPnPError : ErrorFields {
    explicit UPnPError(int64_t code) : Code(code) {}
    const int64_t Code;
};

// Requests to one player. It has no state: create one for each use, on any thread.
class Client {
public:
    Client(http::Client& web, std::string host) : web(web), host(std::move(host)) {}

    Result<Description> Describe(const Context& context) const;
    Result<std::vector<Group>> Groups(const Context& context) const;  // the whole household's

    // Send these to the coordinator of a group.
    Result<bool> Playing(const Context& context) const;
    Result<void> Play(const Context& context) const;
    // Stops a source that can't pause, such as a radio.
    Result<void> Pause(const Context& context) const;

    Result<int> Volume(const Context& context) const;  // 0 to 100
    Result<void> SetVolume(const Context& context, int64_t level) const;
    Result<bool> Muted(const Context& context) const;
    Result<void> SetMute(const Context& context, bool mute) const;

private:
    Result<Leaves> call(const Context& context, std::string_view service, std::string_view action,
                        const Arguments& arguments) const;
    // Subscribes to the topology and returns the first event, which contains all of it.
    Result<Leaves> firstEvent(const Context& context) const;
    Result<http::Response> fetch(const Context& context, std::string_view path,
                                 http::ClientRequest request = {}) const;

    http::Client& web;
    const std::string host;
};

}  // namespace tarnwel::sonos
