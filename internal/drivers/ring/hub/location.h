#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/ring/cloud/client.h"
#include "internal/drivers/ring/cloud/records.h"
#include "internal/drivers/ring/hub/document.h"

namespace tarnwel::ring {

// The socket through which Ring's cloud connects us to the hubs of one location.
//
// One thread runs it, any may call the rest. The devices' documents outlast a socket.
class Location {
public:
    // `changed` is called by the thread that runs it, with no lock held, when documents have come
    // and when one of Run's sessions is over. `client` must outlive the location.
    Location(Client& client, std::string id, std::function<void()> changed);

    // One session after another, with growing pauses, until the context ends. `report`, which may
    // be missing, is told of each that fails, and that a hub has answered.
    void Run(const Context& context, const Logf& logf, const driver::Report& report = {});
    // One ticket and one socket; gives why it is over. It waits for a location's first hub.
    Error Session(const Context& context);

    // Its hub has reported the device on the socket that is open. The cloud's socket says nothing
    // about a hub: it may be without power while another one of the location answers.
    bool Reported(const std::string& zid) const;
    LocDevicePtr Device(const std::string& zid) const;  // null when no hub has ever reported it
    std::vector<LocDevicePtr> Devices() const;
    // On the socket that is open. The cloud may leave out one of `hubCount` that is without power.
    bool AllHubsListed(size_t hubCount) const;

    // These return when the message has left. The hub answers with the changed document, if at all.
    Result<void> Command(const std::string& zid, std::string_view type,
                         const json::Value& data = json::Value::Object());
    Result<void> SetInfo(const std::string& zid, const json::Value& fields);
    Result<void> SetMode(std::string_view mode);  // of the alarm: "none", "some" or "all"

private:
    struct socket;

    Error connect(const Context& context, const std::function<void()>& answered);
    Result<Ticket> awaitTicket(const Context& context);
    Error serve(const Context& context, ws::Conn& conn, const std::vector<std::string>& hubs,
                const std::function<void()>& answered);
    Result<void> askForLists(const std::vector<std::string>& hubs);
    Result<bool> handle(std::string_view message);
    Result<void> set(const std::string& zid, std::string_view what, const json::Value& value);
    Result<void> send(json::Value body);

    Client& client;
    const std::string id;
    const std::function<void()> changed;

    mutable Mutex mutex;
    std::shared_ptr<socket> open GUARDED_BY(mutex);  // none between sessions
    size_t hubsOfTicket GUARDED_BY(mutex) = 0;
    Documents documents GUARDED_BY(mutex);
};

}  // namespace tarnwel::ring
