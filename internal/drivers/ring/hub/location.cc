#include "internal/drivers/ring/hub/location.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "base/text.h"
#include "base/wait.h"
#include "internal/driver/kit/failure_log.h"
#include "internal/driver/kit/reconnect.h"
#include "internal/drivers/ring/cloud/api.h"
#include "platform/websocket/heartbeat.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;
using json::Value;

constexpr Backoff::Rule pauses{.First = 5s, .Max = 5min, .ResetAfter = 1min};
constexpr auto dialTimeout = 30s;
constexpr auto writeTimeout = 10s;
constexpr auto pingPeriod = 60s;
constexpr auto askPeriod = 60s;    // while a hub is silent or missing
constexpr auto maxSilence = 130s;  // two pings, plus time for the second answer

}  // namespace

struct Location::socket {
    const Context context;
    const std::unique_ptr<ws::Conn> conn;
    std::atomic<uint32_t> lastSequence = 0;
};

Location::Location(Client& client, std::string id, std::function<void()> changed)
    : client(client), id(std::move(id)), changed(std::move(changed)) {}

void Location::Run(const Context& context, const Logf& logf, const driver::Report& report) {
    driver::FailureLog failures(context.Time(), "ring location " + id, logf);
    const auto failed = [&](const Error& why, Duration) {
        failures.Failed(why);
        if (report) report(why);
    };
    const auto answered = [&] {
        failures.Well();
        if (report) report({});
    };
    driver::Reconnect(context, pauses, failed, [&](Backoff&) {
        auto why = connect(context, answered);
        changed();
        return why;
    });
}

Error Location::Session(const Context& context) {
    return connect(context, [] {});
}

Error Location::connect(const Context& context, const std::function<void()>& answered) {
    TRY(const auto ticket, awaitTicket(context));
    const auto hubs = ticket.Hubs();
    TRY(auto conn, client.OpenSocket(Scope(context, dialTimeout), ticket.SocketURL()));
    const std::shared_ptr<socket> own(new socket{context, std::move(conn)});
    MutexLock lock(mutex);
    open = own;
    hubsOfTicket = hubs.size();
    documents.Age();
    lock.Unlock();

    auto why = serve(context, *own->conn, hubs, answered);

    lock.Lock();
    open = nullptr;
    lock.Unlock();
    own->conn->Close();
    return why;
}

// Asks until the ticket has a hub: the cloud leaves out a hub without power.
Result<Ticket> Location::awaitTicket(const Context& context) {
    for (;;) {
        TRY(auto ticket, GetTicket(context, client, id));
        if (!ticket.Hubs().empty()) return ticket;
        if (!Sleep(context, askPeriod)) return context.Cause();
    }
}

Error Location::serve(const Context& context, ws::Conn& conn, const std::vector<std::string>& hubs,
                      const std::function<void()>& answered) {
    const auto now = [&] { return context.Time().Now().Mono; };
    ws::Heartbeat heartbeat(context.Time(), conn,
                            {pingPeriod, maxSilence, Error("ring: no answer to pings")});
    bool isAnswered = false;
    MonoTime nextAsk = now();
    for (;;) {
        if (now() >= nextAsk) {
            TRY(askForLists(hubs));
            nextAsk = now() + askPeriod;
        }
        const Scope untilAsk(context, nextAsk - now());
        const auto message = heartbeat.Read(untilAsk);
        if (!message && untilAsk.Ended() && !context.Ended()) continue;
        if (!message) return message.error();
        TRY(const bool stored, handle(message->Payload));
        if (!stored) continue;
        if (!std::exchange(isAnswered, true)) answered();
        changed();
    }
}

// Asks the hubs that haven't sent a list yet. There is no message when a hub comes back while
// another one has kept the socket open.
Result<void> Location::askForLists(const std::vector<std::string>& hubs) {
    for (const auto& hub : hubs) {
        MutexLock lock(mutex);
        const bool isKnown = documents.HasListed(hub);
        lock.Unlock();
        if (isKnown) continue;
        TRY(send(Value::Object({{"msg", "DeviceInfoDocGetList"}, {"dst", hub}})));
    }
    return {};
}

Result<bool> Location::handle(std::string_view message) {
    const MutexLock lock(mutex);
    return documents.Handle(message);
}

bool Location::Reported(const std::string& zid) const {
    const MutexLock lock(mutex);
    return open != nullptr && documents.IsFresh(zid);
}

LocDevicePtr Location::Device(const std::string& zid) const {
    const MutexLock lock(mutex);
    return documents.Find(zid);
}

std::vector<LocDevicePtr> Location::Devices() const {
    const MutexLock lock(mutex);
    return documents.All();
}

bool Location::AllHubsListed(size_t hubCount) const {
    const MutexLock lock(mutex);
    return documents.WholeLists() >= std::max(hubCount, hubsOfTicket);
}

Result<void> Location::Command(const std::string& zid, std::string_view type, const Value& data) {
    return set(zid, "command",
               Value::List({Value::Object({{"commandType", type}, {"data", data}})}));
}

Result<void> Location::SetInfo(const std::string& zid, const Value& fields) {
    return set(zid, "device", fields);
}

Result<void> Location::SetMode(std::string_view mode) {
    if (mode != "none" && mode != "some" && mode != "all") {
        return Error("ring: mode " + Quote(mode));
    }
    for (const auto& device : Devices()) {
        if (device->DeviceType != "security-panel") continue;
        return Command(device->ZID, "security-panel.switch-mode",
                       Value::Object({{"mode", mode}, {"bypass", Value::List()}}));
    }
    return Error("ring: no security panel");
}

Result<void> Location::set(const std::string& zid, std::string_view what, const Value& value) {
    const auto device = Device(zid);
    if (!device || device->Hub.empty()) return Error("ring: no device " + zid);
    const auto change =
        Value::Object({{"zid", zid}, {std::string(what), Value::Object({{"v1", value}})}});
    return send(Value::Object({{"msg", "DeviceInfoSet"},
                               {"datatype", "DeviceInfoSetType"},
                               {"dst", device->Hub},
                               {"body", Value::List({change})}}));
}

Result<void> Location::send(Value body) {
    MutexLock lock(mutex);
    const auto to = open;
    lock.Unlock();
    if (!to) return Error("ring: location not connected");

    body.Set("seq", ++to->lastSequence);
    const auto frame = Value::Object({{"channel", "message"}, {"msg", std::move(body)}});
    return to->conn->WriteText(Scope(to->context, writeTimeout), json::Encode(frame));
}

}  // namespace tarnwel::ring
