#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>

#include "base/wait.h"
#include "internal/driver/kit/failure_log.h"
#include "internal/drivers/ring/account.h"

namespace tarnwel::ring {

// A ring or a motion from a push notification.
struct PushEvent {
    enum class Kind : uint8_t { Ding, Motion };

    int64_t Camera = 0;  // or intercom
    Kind What = Kind::Ding;
    std::string ID;        // the ding's, or else its time; empty if it has neither
    std::string Snapshot;  // id of its picture, if it has one
};

std::optional<PushEvent> ParsePush(std::string_view data);

// Drops old events, which the push service delivers right after a connection, and events that Ring
// sends twice.
class PushFilter {
public:
    void Connected(MonoTime now) { connected = now; }
    bool Passes(const PushEvent& event, MonoTime now);

private:
    MonoTime connected;
    std::map<std::tuple<PushEvent::Kind, int64_t, std::string>, MonoTime> seen;
};

// One account's notifications. It subscribes to the events of `devices` and receives them.
class Push {
public:
    // `client` must outlive it. `on` is called on Run's thread.
    Push(driver::World world, const Account& account, Client& client, std::set<int64_t> devices,
         std::function<void(const PushEvent&)> on);
    ~Push();

    // Runs until the context ends. Returns early if there is no key to register with.
    void Run(const Context& context);

private:
    Error receive(const Context& context);
    void save(const push::Credentials& fresh);
    void keepRegistered(const Context& context, const std::string& token);
    void subscribe(const Context& context);
    Result<void> subscribeOnce(const Context& context);
    void renewSessions(const Context& context);
    void log(const std::string& line) const { world.Logf("ring push: " + line); }
    driver::FailureLog failuresOf(const Context& context, const std::string& what) const {
        return {context.Time(), "ring push" + what, world.Logf, &client.Outage};
    }

    const driver::World world;
    const std::string email;
    Client& client;
    const std::set<int64_t> devices;
    const std::function<void(const PushEvent&)> on;

    // Set when a new session has made Ring forget the token.
    const std::shared_ptr<Signal> forgotten = std::make_shared<Signal>();

    // Only Run's thread uses these.
    PushFilter filter;
    std::optional<push::Credentials> credentials;
};

}  // namespace tarnwel::ring
