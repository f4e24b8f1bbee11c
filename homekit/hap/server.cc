#include "homekit/hap/server.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/text.h"
#include "homekit/hap/connection.h"
#include "homekit/hap/database.h"
#include "homekit/hap/setup_payload.h"

namespace tarnwel::hap {

namespace {

constexpr size_t mostConnections = 128;  // each has two threads
constexpr int mostWrongCodes = 100;
constexpr Duration longestSilence = std::chrono::minutes(10);  // of who holds the pair-setup

std::shared_ptr<const std::string> eventText(const key& name, const Value& value) {
    std::string body =
        Format("{{\"characteristics\":[{{\"aid\":{},\"iid\":{},\"value\":", name.aid, name.iid);
    appendJson(body, value);
    body += "}]}";
    return std::make_shared<const std::string>(message("EVENT/1.0", 200, hapJson, std::move(body)));
}

}  // namespace

Server::Server(std::shared_ptr<hap::Store> store, Clock& clock)
    : Store(std::move(store)), clock(clock), life(Context::Root(clock)) {}

Server::~Server() {
    self.TakeBack();
    Close();
    connectionList all;
    {
        const MutexLock lock(mutex);
        all = connections;
        all.insert(all.end(), ended.begin(), ended.end());
    }
    for (const auto& one : all) one->join();
}

// What is wrong with the accessories, or what stands where.
Result<Server::index> Server::check(const std::vector<AccessoryPtr>& accessories) {
    if (accessories.empty() || accessories.size() > 150) {
        return Error(Format("hap: {} accessories", accessories.size()));
    }
    index all;
    std::set<uint64_t> aids;
    for (const auto& accessory : accessories) {
        const uint64_t aid = accessory->AID;
        if (aid == 0 || !aids.insert(aid).second) {
            return Error(Format("hap: accessory ID {} is zero or repeated", aid));
        }
        const auto& services = accessory->Services;
        if (services.empty() || services[0]->Type != "3E" || services[0]->IID != 1) {
            return Error(
                Format("hap: accessory {}: the first service must be accessory "
                       "information, IID 1",
                       aid));
        }
        std::set<uint64_t> iids;
        for (const auto& service : services) {
            if (service->IID == 0 || !iids.insert(service->IID).second) {
                return Error(Format("hap: accessory {}: service IID {} is zero or repeated", aid,
                                    service->IID));
            }
            for (const auto& linked : service->Linked) {
                if (std::find(services.begin(), services.end(), linked) == services.end()) {
                    return Error(
                        Format("hap: accessory {}: service {} links a service of another "
                               "accessory",
                               aid, service->IID));
                }
            }
            for (const auto& characteristic : service->Chars) {
                if (characteristic->IID == 0 || !iids.insert(characteristic->IID).second) {
                    return Error(
                        Format("hap: accessory {}: characteristic IID {} is zero or "
                               "repeated",
                               aid, characteristic->IID));
                }
                all[{aid, characteristic->IID}] = {characteristic,
                                                   service == services[0] ? nullptr : accessory};
            }
        }
    }
    return all;
}

Result<void> Server::SetAccessories(std::vector<AccessoryPtr> next) {
    TRY(auto all, check(next));
    auto text = std::make_shared<const database>(next);
    TRY(const int number, Store->ConfigNumber(text->Hash()));
    for (const auto& [name, entry] : all) {
        entry.characteristic->publish(self.Get(), name.aid);
    }
    bool differs = false;
    {
        const MutexLock lock(mutex);
        accessories.swap(next);  // the earlier ones may end with this call: outside the lock
        characteristics.swap(all);
        offered.swap(text);
        differs = std::exchange(config, number) != number;
    }
    if (differs) changed();
    return {};
}

std::string Server::databaseText() const {
    std::shared_ptr<const database> now;
    {
        const MutexLock lock(mutex);
        now = offered;
    }
    return now ? now->Text() : database({}).Text();
}

Server::published Server::find(const key& name) const {
    const MutexLock lock(mutex);
    const auto found = characteristics.find(name);
    return found == characteristics.end() ? published() : found->second;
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
    const auto served = std::make_shared<connection>(*this, std::move(link));
    connectionList leaving;
    Result<void> started;
    {
        const MutexLock lock(mutex);
        leaving.swap(ended);
        if (!closed && makeRoom(leaving)) {
            started = served->start(served);
            if (started) connections.push_back(served);
        }
    }
    if (!started) log(started.error().Text());
    for (const auto& one : leaving) {
        one->close();
        one->join();
    }
}

// Whoever hasn't shown who he is has to go first: the home's own controllers always get in.
bool Server::makeRoom(connectionList& leaving) {
    if (connections.size() < mostConnections) return true;
    const auto stranger = std::find_if(connections.begin(), connections.end(),
                                       [](const auto& one) { return !one->controller; });
    if (stranger == connections.end()) return false;
    leaving.splice(leaving.end(), connections, stranger);
    return true;
}

// Called at the very end of a connection's thread, which somebody else has to join.
void Server::retire(const std::shared_ptr<connection>& over) {
    const MutexLock lock(mutex);
    if (settingUp == over.get()) settingUp = nullptr;
    if (connections.remove(over) > 0) ended.push_back(over);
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
        "md=" + Name,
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
    sendEvent(characteristic, value, nullptr);
}

void Server::sendEvent(const Characteristic& characteristic, const std::optional<Value>& value,
                       const connection* except) {
    const key name{characteristic.accessory(), characteristic.IID};
    int dropped = 0;
    {
        const MutexLock lock(mutex);
        const auto found = characteristics.find(name);
        // One that was replaced by another publication is silent.
        if (found == characteristics.end() ||
            found->second.characteristic.get() != &characteristic) {
            return;
        }
        std::shared_ptr<const std::string> text;
        for (const auto& one : connections) {
            if (one.get() == except || !one->events.contains(name)) continue;
            // The value is read and queued under one lock: so the last event tells the last value.
            if (!text) text = eventText(name, value ? *value : characteristic.Value());
            if (!one->out.Offer(text)) dropped++;
        }
    }
    for (; dropped > 0; dropped--) {
        log(Format("hap: event for {}.{} dropped: the controller is not reading", name.aid,
                   name.iid));
    }
}

void Server::identify() {
    CharacteristicPtr found;
    {
        const MutexLock lock(mutex);
        if (!accessories.empty()) found = accessories[0]->Services[0]->Char("14");
    }
    // Home is not told of a failure here: it only wants to see a light blink.
    if (found && found->OnWrite) static_cast<void>(found->OnWrite(true));
}

bool Server::holdsSetup(const connection& by) const {
    const MutexLock lock(mutex);
    return settingUp == &by;
}

std::optional<pair::Code> Server::enterSetup(const connection& by) {
    const MonoTime now = clock.Now().Mono;
    const MutexLock lock(mutex);
    if (settingUp != &by) {
        if (Paired()) return pair::Code::Unavailable;
        if (wrongCodes >= mostWrongCodes) return pair::Code::MaxTries;
        if (settingUp != nullptr && now - setUpAsked < longestSilence) return pair::Code::Busy;
        settingUp = &by;
    }
    setUpAsked = now;
    return {};
}

void Server::leaveSetup(const connection& by, bool wrongCode) {
    const MutexLock lock(mutex);
    if (settingUp == &by) settingUp = nullptr;
    if (wrongCode) wrongCodes++;
}

void Server::closeConnectionsOf(const std::vector<std::string>& controllers,
                                const connection* except) {
    std::vector<std::shared_ptr<connection>> gone;
    {
        const MutexLock lock(mutex);
        for (const auto& one : connections) {
            if (one.get() != except && one->controller &&
                std::find(controllers.begin(), controllers.end(), one->controller->ID) !=
                    controllers.end()) {
                gone.push_back(one);
            }
        }
    }
    for (const auto& one : gone) one->close();
}

void Server::log(const std::string& line) const {
    if (Log) Log(line);
}

void Server::changed() const {
    if (Changed) Changed();
}

}  // namespace tarnwel::hap
