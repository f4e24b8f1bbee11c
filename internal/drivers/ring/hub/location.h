#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/ring/cloud/client.h"
#include "internal/drivers/ring/cloud/records.h"
#include "internal/drivers/ring/hub/document.h"

namespace tarnwel::ring {

inline constexpr ErrorKind ErrNotConnected{"ring: location not connected"};

// The socket through which Ring's cloud connects us to the hubs of one location.
//
// One thread calls Run or Session; any thread may call the rest. The devices' documents outlive a
// socket.
class Location {
public:
    // `changed` is called with no lock held, on the thread in Run or Session: when documents
    // arrive, when one of Run's sessions ends, and when Run is called again. `client` must outlive
    // the location. `missed` is called likewise after each minute with a socket or without a hub.
    // It returns whether a device still waits for its hub.
    Location(
        Client& client, std::string id, std::function<void()> changed,
        std::function<bool()> missed = [] { return false; });

    // Runs one session after another, with back-off, until the context ends. The optional `report`
    // gets each failure, and a success when a hub answers.
    void Run(const Context& context, const Logf& logf, const driver::Report& report = {});
    // Runs one session with one ticket and one socket, and returns why it ended. Waits until the
    // location has a hub. `answered` is called when a hub answers.
    Error Session(
        const Context& context, const std::function<void()>& answered = [] {});

    bool Connected() const;
    // Whether the device's hub has listed it on the current socket. An open socket alone says
    // nothing about a hub: it may be without power while another hub answers.
    bool Reported(const std::string& zid) const;
    LocDevicePtr Device(const std::string& zid) const;  // null if no hub has ever reported it
    std::vector<LocDevicePtr> Devices() const;
    // Whether all hubs have sent their lists on the current socket. `hubCount` is the known number:
    // the ticket may lack a hub without power.
    bool AllHubsListed(size_t hubCount) const;

    // Waits until the device's hub has reported it on the current socket, or on the next.
    Result<void> AwaitReport(const Context& context, const std::string& zid);

    // These return when the hub has answered. After ErrNotConnected it may have carried them out.
    Result<void> Command(const Context& context, const std::string& zid, std::string_view type,
                         const json::Value& data = json::Value::Object());
    Result<void> SetInfo(const Context& context, const std::string& zid, const json::Value& fields);
    // Of the alarm: "none", "some" or "all".
    Result<void> SetMode(const Context& context, std::string_view mode);

private:
    struct socket;

    Result<Ticket> awaitTicket(const Context& context);
    Error serve(const Context& context, socket& own, std::set<std::string> hubs,
                const std::function<void()>& answered);
    Result<void> askForLists(socket& own, const std::set<std::string>& hubs);
    Result<bool> handle(std::string_view message);
    Result<void> set(const Context& context, const std::string& zid, std::string_view what,
                     const json::Value& value);
    static Result<void> send(socket& to, uint32_t sequence, json::Value body);

    Client& client;
    const std::string id;
    const std::function<void()> changed;
    const std::function<bool()> missed;

    mutable Mutex mutex;
    Condition heard;                                 // something, or the socket has changed
    std::shared_ptr<socket> open GUARDED_BY(mutex);  // none between sessions
    size_t hubsOfTicket GUARDED_BY(mutex) = 0;
    Documents documents GUARDED_BY(mutex);
};

}  // namespace tarnwel::ring
