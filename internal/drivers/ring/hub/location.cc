#include "internal/drivers/ring/hub/location.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <set>
#include <tuple>
#include <utility>

#include "base/text.h"
#include "base/wait.h"
#include "internal/driver/kit/failure_log.h"
#include "internal/driver/kit/reconnect.h"
#include "internal/drivers/ring/cloud/api.h"
#include "platform/websocket/conn.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;
using json::Value;

// The longest pause is as long as that between polls, because a login whose devices all belong to
// hubs has no polls that would notice the end of an outage.
constexpr Backoff::Rule pauses{.First = 5s, .Max = 20s, .ResetAfter = 1min};
constexpr auto dialTimeout = 30s;
constexpr auto writeTimeout = 10s;
constexpr auto pingPeriod = 60s;
constexpr auto askPeriod = 60s;    // while a hub is silent or missing
constexpr auto answerTime = 5s;    // of a hub that isn't silent
constexpr auto maxSilence = 130s;  // two pings, plus time for the second answer

constexpr auto setMessage = "DeviceInfoSet";

// What commands change.
auto controlled(const LocDevice& device) {
    return std::tie(device.Mode, device.On, device.Level, device.Locked, device.ValveState,
                    device.SetPoint);
}

}  // namespace

struct Location::socket {
    const Context context;
    const std::unique_ptr<ws::Conn> conn;
    std::atomic<uint32_t> lastSequence = 0;
    std::set<uint32_t> unanswered;  // commands; guarded by the location's mutex
};

Location::Location(Client& client, std::string id, std::function<void()> changed,
                   std::function<bool()> missed)
    : client(client), id(std::move(id)), changed(std::move(changed)), missed(std::move(missed)) {}

void Location::Run(const Context& context, const Logf& logf, const driver::Report& report) {
    if (!Devices().empty()) changed();  // they were connected during an earlier run
    driver::FailureLog failures(context.Time(), "ring location " + id, logf, &client.Outage);
    const auto failed = [&](const Error& why) {
        failures.Failed(why);
        if (report) report(why);
    };
    const auto answered = [&] {
        failures.Well();
        if (report) report({});
    };
    const auto session = [&](Backoff& pause) {
        auto why = Session(context, answered);
        // The client asks Ring rarely then, but looks for a newer sign-in at each try.
        if (Is(why, ErrNotLoggedIn)) pause.Reset();
        if (!context.Ended()) changed();  // the program's stop says nothing about the devices
        return why;
    };
    driver::Reconnect(context, pauses, failed, session, &client.Outage);
}

Error Location::Session(const Context& context, const std::function<void()>& answered) {
    TRY(const auto ticket, awaitTicket(context));
    const auto hubs = ticket.Hubs();
    TRY(auto conn, client.OpenSocket(Scope(context, dialTimeout), ticket.SocketURL()));
    const std::shared_ptr<socket> own(new socket{context, std::move(conn)});
    MutexLock lock(mutex);
    open = own;
    hubsOfTicket = hubs.size();
    documents.Age();
    lock.Unlock();

    auto why = serve(context, *own, {hubs.begin(), hubs.end()}, answered);

    lock.Lock();
    open = nullptr;
    heard.NotifyAll();
    lock.Unlock();
    own->conn->Close();
    return why;
}

// Asks until the ticket has a hub: the cloud leaves out a hub without power.
Result<Ticket> Location::awaitTicket(const Context& context) {
    for (bool waited = false;; waited = true) {
        TRY(auto ticket, GetTicket(context, client, id));
        if (!ticket.Hubs().empty()) return ticket;
        if (waited) missed();
        if (!Sleep(context, askPeriod)) return context.Cause();
    }
}

Error Location::serve(const Context& context, socket& own, std::set<std::string> hubs,
                      const std::function<void()>& answered) {
    const auto now = [&] { return context.Time().Now().Mono; };
    ws::Heartbeat heartbeat(context.Time(), *own.conn,
                            {pingPeriod, maxSilence, Error("ring: no answer to pings")});
    std::optional<size_t> listed;  // hubs, at the last answer
    MonoTime asked;
    MonoTime nextAsk = now();
    MonoTime nextMiss = nextAsk + askPeriod;  // a hub that speaks is asked more often
    for (;;) {
        if (now() >= nextMiss) {
            nextMiss = now() + askPeriod;
            if (missed()) {  // a new ticket names a hub that has power again
                const auto ticket = GetTicket(Scope(context, answerTime), client, id);
                const auto named = ticket.value_or(Ticket()).Hubs();
                hubs.insert(named.begin(), named.end());
            }
        }
        if (now() >= nextAsk) {
            TRY(askForLists(own, hubs));
            asked = now();
            nextAsk = asked + askPeriod;
        }
        const Scope untilAsk(context, std::min(nextAsk, nextMiss) - now());
        const auto message = heartbeat.Read(untilAsk);
        if (!message && untilAsk.Ended() && !context.Ended()) continue;
        if (!message) return message.error();
        TRY(const bool stored, handle(message->Payload));
        if (!stored) continue;
        changed();

        MutexLock lock(mutex);
        const auto speaking = documents.WithoutList();
        const size_t lists = documents.WholeLists();
        lock.Unlock();
        // Again after each hub's list: only now are its devices there, and until then another
        // home's failure counts.
        if (std::exchange(listed, lists) != lists) answered();
        if (speaking.empty()) continue;
        const size_t known = hubs.size();
        hubs.insert(speaking.begin(), speaking.end());
        nextAsk = std::min(nextAsk, hubs.size() > known ? now() : asked + answerTime);
    }
}

// Asks the hubs that haven't sent a list yet. There is no message when a hub comes back while
// another one has kept the socket open.
Result<void> Location::askForLists(socket& own, const std::set<std::string>& hubs) {
    for (const auto& hub : hubs) {
        MutexLock lock(mutex);
        const bool isKnown = documents.HasListed(hub);
        lock.Unlock();
        if (isKnown) continue;
        TRY(send(own, ++own.lastSequence,
                 Value::Object({{"msg", "DeviceInfoDocGetList"}, {"dst", hub}})));
    }
    return {};
}

Result<bool> Location::handle(std::string_view message) {
    TRY(const auto frame, json::Parse(message));
    const MutexLock lock(mutex);
    const auto& inner = frame["msg"];
    if (inner["msg"].Text() == setMessage) {
        open->unanswered.erase(static_cast<uint32_t>(inner["seq"].Whole().value_or(0)));
    }
    auto stored = documents.Handle(frame);
    heard.NotifyAll();
    return stored;
}

bool Location::Connected() const {
    const MutexLock lock(mutex);
    return open != nullptr;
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

Result<void> Location::AwaitReport(const Context& context, const std::string& zid) {
    const MutexLock lock(mutex);
    const auto isReported = [&]() REQUIRES(mutex) { return open && documents.IsFresh(zid); };
    if (!heard.Wait(context, mutex, isReported)) return context.Cause();
    return {};
}

Result<void> Location::Command(const Context& context, const std::string& zid,
                               std::string_view type, const Value& data) {
    return set(context, zid, "command",
               Value::List({Value::Object({{"commandType", type}, {"data", data}})}));
}

Result<void> Location::SetInfo(const Context& context, const std::string& zid,
                               const Value& fields) {
    return set(context, zid, "device", fields);
}

Result<void> Location::SetMode(const Context& context, std::string_view mode) {
    if (mode != "none" && mode != "some" && mode != "all") {
        return Error("ring: mode " + Quote(mode));
    }
    for (const auto& device : Devices()) {
        if (device->DeviceType != "security-panel") continue;
        return Command(context, device->ZID, "security-panel.switch-mode",
                       Value::Object({{"mode", mode}, {"bypass", Value::List()}}));
    }
    return Error("ring: no security panel");
}

// The hub answers with the number of the message, with the changed state, or with both.
Result<void> Location::set(const Context& context, const std::string& zid, std::string_view what,
                           const Value& value) {
    const auto device = Device(zid);
    if (!device || device->Hub.empty()) return Error("ring: no device " + zid);
    const auto change =
        Value::Object({{"zid", zid}, {std::string(what), Value::Object({{"v1", value}})}});

    MutexLock lock(mutex);
    const auto to = open;
    if (!to) return ErrNotConnected;
    const auto sequence = ++to->lastSequence;
    to->unanswered.insert(sequence);
    lock.Unlock();
    (void)send(*to, sequence,  // a socket that can't be written to ends
               Value::Object({{"msg", setMessage},
                              {"datatype", "DeviceInfoSetType"},
                              {"dst", device->Hub},
                              {"body", Value::List({change})}}));
    lock.Lock();
    const auto isAnswered = [&]() REQUIRES(mutex) {
        return !to->unanswered.contains(sequence) ||
               (open == to && controlled(*documents.Find(zid)) != controlled(*device));
    };
    heard.Wait(context, mutex, [&]() REQUIRES(mutex) { return open != to || isAnswered(); });
    const bool answered = isAnswered();
    to->unanswered.erase(sequence);
    if (answered) return {};
    return open != to ? Error(ErrNotConnected) : context.Cause();
}

Result<void> Location::send(socket& to, uint32_t sequence, Value body) {
    body.Set("seq", sequence);
    const auto frame = Value::Object({{"channel", "message"}, {"msg", std::move(body)}});
    return to.conn->WriteText(Scope(to.context, writeTimeout), json::Encode(frame));
}

}  // namespace tarnwel::ring
