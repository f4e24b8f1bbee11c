#include "homekit/hap/server.h"

#include <algorithm>
#include <utility>

#include "base/fair_share.h"
#include "base/text.h"
#include "base/time_text.h"
#include "base/utf8.h"
#include "homekit/hap/connection.h"
#include "homekit/hap/database.h"
#include "homekit/hap/store.h"
#include "homekit/hap/wire.h"
#include "platform/net/neighbors.h"

namespace tarnwel::hap {

namespace {

constexpr size_t maxConnections = 128;
// How long nobody may take the turn of a device in pair-setup: somebody types the code. Whoever has
// taken it from another device has longer, since that one may want it back.
constexpr auto setupTurn = std::chrono::minutes(1);
constexpr auto takenTurn = std::chrono::minutes(2);
constexpr size_t maxModelSize = 252;  // with "md=" 255, the limit of an advertised entry
// A device that is back may tell its new values a moment later.
constexpr auto untilFirstValues = std::chrono::seconds(1);

}  // namespace

Server::Server(std::shared_ptr<hap::Store> store, Clock& clock)
    : Store(std::move(store)),
      clock(clock),
      log(LimitLog(clock, [this](const std::string& line) { Logf(line); })),
      logShortage(LogHourly(clock, log)),
      life(Context::Root(clock)),
      offered(std::make_shared<database>()) {}

Server::~Server() {
    self.TakeBack();
    Close();
    threads.Join();
}

Result<void> CheckAccessories(const std::vector<AccessoryPtr>& accessories) {
    TRY(database::of(accessories));
    return {};
}

Result<void> Server::SetAccessories(const std::vector<AccessoryPtr>& accessories) {
    TRY(auto next, database::of(accessories));
    bool differs = false;
    std::optional<Result<int>> saved;
    {
        const MutexLock alone(changing);
        saved = Store->ConfigNumber(next->hash());
        const int number = Store->LastConfigNumber();
        next->publish(self.Get());
        const MutexLock lock(mutex);
        offered.swap(next);  // the earlier accessories may be destroyed here, outside the locks
        differs = std::exchange(config, number) != number;
    }
    if (differs) Changed();
    if (!*saved) return Detailed(ErrUnsaved, saved->error().Text());
    return {};
}

std::shared_ptr<const database> Server::published() const {
    const MutexLock lock(mutex);
    return offered;
}

Result<void> Server::Serve(std::unique_ptr<net::TcpListener> from) {
    const std::shared_ptr<net::TcpListener> accepting = std::move(from);
    {
        const MutexLock lock(mutex);
        if (closed) return {};
        listener = accepting;
    }
    for (;;) {
        auto link = accepting->Accept(life);
        if (!link) {
            const bool stopped = life.Ended() || Is(link.error(), ErrClosed);
            return stopped ? Result<void>() : link.error();
        }
        ServeConn(std::move(*link));
    }
}

void Server::ServeConn(std::unique_ptr<Stream> link) {
    const auto arrived = std::make_shared<connection>(*this, std::move(link));
    if (!admit(arrived) || !startThread("hap", arrived, &connection::answerRequests)) {
        retire(arrived);
    }
}

bool Server::admit(const std::shared_ptr<connection>& arrived) {
    std::shared_ptr<connection> leaving;
    {
        const MutexLock lock(mutex);
        if (closed) return false;
        connections.push_back(arrived);
        if (connections.size() <= maxConnections) return true;
        leaving = connectionToDrop();
        connections.remove(leaving);
    }
    leaving->close();
    return leaving != arrived;
}

// The connection to close when there are too many: the oldest one of the client that holds the
// most, so that a flood displaces only itself.
//
// Unverified connections count by their address, and the one in pair-setup doesn't count. Since
// anybody can have many addresses, a controller loses a connection only if it holds more than all
// unverified ones together. The newcomer is unverified too, so there always is a result.
std::shared_ptr<connection> Server::connectionToDrop() const {
    connectionList unverified;
    connectionList verified;
    for (const auto& one : connections) {
        if (one.get() != settingUp) (one->controller ? verified : unverified).push_back(one);
    }
    const auto holder = [](const auto& one) { return one->holder(); };
    const auto ofController = FindLargestHolder(verified, holder);
    return ofController.Count > unverified.size() ? *ofController.Oldest
                                                  : *FindLargestHolder(unverified, holder).Oldest;
}

// The connection ends with any of its threads, even when a driver's callback throws.
bool Server::startThread(const char* name, const std::shared_ptr<connection>& of,
                         void (connection::*run)()) {
    const bool started = threads.Start(name, [this, of, run] {
        RunCaught(log, "hap", [&] { (*of.*run)(); });
        retire(of);
    });
    if (!started) logShortage("hap: couldn't start a thread for a connection");
    return started;
}

void Server::retire(const std::shared_ptr<connection>& over) {
    {
        const MutexLock lock(mutex);
        if (settingUp == over.get()) settingUp = nullptr;
        connections.remove(over);
    }
    over->close();  // last: a peer that notices it may start a pair-setup at once
}

void Server::Close() {
    std::shared_ptr<net::TcpListener> accepting;
    connectionList open;
    {
        const MutexLock lock(mutex);
        closed = true;
        accepting = listener;
        open = connections;
    }
    life.Cancel();
    for (const auto& one : open) one->close();
    if (accepting) accepting->Close();
}

int Server::ConfigNumber() const {
    const MutexLock lock(mutex);
    return config;
}

std::vector<std::string> Server::TXT() const {
    const std::string id = Store->AccessoryID();
    std::vector<std::string> entries = {
        Format("c#={}", std::max(ConfigNumber(), 1)),
        "ff=0",
        "id=" + id,
        "md=" + std::string(CutUtf8(Name, maxModelSize)),
        "pv=1.1",
        "s#=1",
        Format("sf={}", Paired() ? 0 : 1),
        Format("ci={}", Category),
    };
    if (!SetupID.empty()) entries.push_back("sh=" + SetupHash(SetupID, id));
    return entries;
}

std::string Server::SetupURI() const { return hap::SetupURI(Code, Category, SetupID); }

void Server::SendEvent(const Characteristic& characteristic, const std::optional<Value>& value) {
    sendEvent(characteristic, value, [](const connection&) { return true; });
}

void Server::EndRefusal(const Characteristic& characteristic) {
    const MutexLock lock(mutex);
    readable.emplace_back(clock.Now().Mono + untilFirstValues, characteristic.name());
    if (readable.size() == 1) telling.SetAt(readable.front().first);
}

void Server::tellRefused() {
    MutexLock lock(mutex);
    const auto one = offered->find(readable.front().second);
    readable.pop_front();
    if (!readable.empty()) telling.SetAt(readable.front().first);
    lock.Unlock();
    if (!one) return;
    sendEvent(*one, {},
              [&](connection& to) { return one->IsTold() && to.refused.erase(one->name()) > 0; });
}

void Server::sendEvent(const Characteristic& characteristic, const std::optional<Value>& value,
                       const std::function<bool(connection&)>& isFor) {
    const key name = characteristic.name();
    int lost = 0;
    {
        const MutexLock lock(mutex);
        // If a later publication has replaced the characteristic, it sends nothing.
        if (offered->find(name).get() != &characteristic) return;
        eventQueue::text message;
        for (const auto& one : connections) {
            if (!isFor(*one) || !one->events.contains(name)) continue;
            // The value is read and queued under one lock, so the last event has the last value.
            if (!message) {
                message = std::make_shared<const std::string>(
                    eventMessage(name, value ? *value : characteristic.Value()));
            }
            if (!value) {
                one->refused.erase(name);
                one->unsent.addValue(name, message);
            } else if (!one->unsent.addPress(name, message)) {
                lost++;
            }
            one->hasUnsent.Set();
        }
    }
    for (; lost > 0; lost--) {
        Trace("hap: event for {}.{} dropped: the controller is not reading", name.aid, name.iid);
    }
}

void Server::identify() const {
    const auto found = published()->identify();
    // Home doesn't learn of a failure here: it only wants to see a light blink.
    if (found && found->OnWrite) static_cast<void>(found->OnWrite(true));
}

std::optional<pair::Code> Server::enterSetup(const connection& by) {
    const auto device = net::DeviceOf(by.peer());
    MutexLock lock(mutex);
    const auto now = clock.Now().Mono;
    if (settingUp != &by) {
        if (Paired()) return pair::Code::Unavailable;
        if (!wrongCodes.Allowed(device, now)) return pair::Code::MaxTries;
        const bool isOther = device != setupDevice;
        if (settingUp != nullptr && (!isOther || now < setupEnd)) {
            setupAwaited |= isOther;
            const std::string holder = settingUp->peer();
            lock.Unlock();
            log("hap: {} can't pair yet, since {} has begun to", by.peer(), holder);
            return pair::Code::Busy;
        }
        // Whoever begins anew while another device waits gets no more time.
        if (isOther || !setupAwaited) setupEnd = now + (settingUp ? takenTurn : setupTurn);
        if (isOther) setupAwaited = false;
        settingUp = &by;
        setupDevice = device;
    }
    return {};
}

void Server::prolongSetup() {
    const MutexLock lock(mutex);
    setupEnd = std::max(setupEnd, clock.Now().Mono + setupTurn);
}

void Server::leaveSetup(const connection& by, bool wrongCode) {
    MutexLock lock(mutex);
    if (settingUp == &by) settingUp = nullptr;
    if (!wrongCode) return;
    const MonoTime now = clock.Now().Mono;
    wrongCodes.Add(setupDevice, now);
    if (wrongCodes.Allowed(setupDevice, now)) return;
    const bool blocksAll = !wrongCodes.Allowed("", now);
    lock.Unlock();
    log("hap: too many wrong setup codes, the last from {}: {} for {}", by.peer(),
        blocksAll ? "nobody can pair" : "it can't pair", DurationText(Guesses::Window));
}

// One change at a time. Otherwise two administrators could remove each other at once: each would
// see the other stay, and the remaining users could change nothing.
pair::Administered Server::administer(const connection& by, const std::string& controller,
                                      ByteView request) {
    // Reads the pairing again: its rights may have changed since the connection began. A controller
    // that was removed meanwhile may have paired again, but that doesn't count for this connection.
    const auto caller = [&] {
        return by.pairing->Ended() ? std::nullopt : Store->Pairing(controller);
    };
    if (pair::IsListing(request)) return pair::Pairings(*Store, caller(), request, {});

    MutexLock alone(changing);
    const auto cutOffAll = [&](const std::vector<std::string>& ids) { cutOff(ids, by); };
    auto result = pair::Pairings(*Store, caller(), request, cutOffAll);
    cutOffAll(result.Removed);  // also those that reconnected before the store had removed them
    const bool unpaired = !result.Removed.empty() && !Paired();
    alone.Unlock();
    if (unpaired) {
        Trace("hap: unpaired");
        Changed();
    }
    return result;
}

Context Server::pairingOf(const std::string& controller) {
    return pairings.try_emplace(controller, Context::Root(clock)).first->second;
}

// Ends the controllers' connections, and everything that they opened over any connection.
void Server::cutOff(const std::vector<std::string>& controllers, const connection& except) {
    std::vector<std::shared_ptr<connection>> gone;
    std::vector<decltype(pairings)::node_type> ended;
    {
        const MutexLock lock(mutex);
        for (const auto& id : controllers) ended.push_back(pairings.extract(id));
        for (const auto& one : connections) {
            if (one.get() != &except && one->controller &&
                std::ranges::count(controllers, one->controller->ID) > 0) {
                gone.push_back(one);
            }
        }
    }
    for (auto& one : ended) {
        if (one) one.mapped().Cancel(Error("the controller was removed"));
    }
    for (const auto& one : gone) one->close();
}

}  // namespace tarnwel::hap
