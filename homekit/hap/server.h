#pragma once

#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/lent.h"
#include "base/log.h"
#include "homekit/hap/accessory.h"
#include "homekit/hap/store.h"
#include "platform/net/tcp.h"

namespace tarnwel::hap {

class connection;
class database;

// Names one characteristic on a server.
struct key {
    uint64_t aid = 0;
    uint64_t iid = 0;
    auto operator<=>(const key&) const = default;
};

// One accessory, or one bridge with up to 149 more behind it, as Home sees it on the network.
//
// The callbacks are set before it serves; all run with no lock held. The driver's write callbacks
// run on the thread of the connection that wrote. Any thread may call the operations.
class Server final : public Publisher {
public:
    // `clock` must outlive the server.
    Server(std::shared_ptr<hap::Store> store, Clock& clock);
    ~Server() override;  // closes it, and waits for all threads and callbacks

    const std::shared_ptr<hap::Store> Store;
    std::string Code;     // "031-45-154"
    std::string SetupID;  // four characters, or none
    std::string Name;
    int Category = 2;  // 2 is a bridge, 17 a camera, 18 a doorbell
    Logf Log;
    std::function<void()> Changed;  // what the advertisement says has changed
    std::function<Result<Bytes>(uint64_t aid, int width, int height)> Snapshot;  // a JPEG

    // Offers these in place of what it offered. After a failure the earlier ones stay.
    Result<void> SetAccessories(std::vector<AccessoryPtr> accessories);

    // Accepts connections until Close, which is no error.
    Result<void> Serve(std::unique_ptr<net::TcpListener> listener);
    void ServeConn(std::unique_ptr<Stream> link);  // returns at once
    void Close();                                  // ends all connections, waits for none

    bool Paired() const { return !Store->Pairings().empty(); }
    int ConfigNumber() const;
    std::vector<std::string> TXT() const;  // for the advertisement
    std::string SetupURI() const;

    void SendEvent(const Characteristic& characteristic,
                   const std::optional<Value>& value) override;

private:
    friend class connection;

    struct published {
        CharacteristicPtr characteristic;
        AccessoryPtr accessory;  // none in the information service: that always answers
        bool Reachable() const { return !accessory || accessory->Reachable(); }
    };
    using index = std::map<key, published>;

    using connectionList = std::list<std::shared_ptr<connection>>;

    static Result<index> check(const std::vector<AccessoryPtr>& accessories);
    std::string databaseText() const;
    published find(const key& name) const;
    void sendEvent(const Characteristic& characteristic, const std::optional<Value>& value,
                   const connection* except);
    bool makeRoom(connectionList& leaving) REQUIRES(mutex);
    void identify();
    bool holdsSetup(const connection& by) const;
    // Takes the place for a pair-setup, or tells why not.
    std::optional<pair::Code> enterSetup(const connection& by);
    void leaveSetup(const connection& by, bool wrongCode);
    void closeConnectionsOf(const std::vector<std::string>& controllers, const connection* except);
    void retire(const std::shared_ptr<connection>& ended);
    void log(const std::string& line) const;
    void changed() const;

    Clock& clock;
    Scope life;

    // Guards what follows and, in each connection, who the controller is and what it subscribed to.
    // The store's own lock and those of characteristics may be taken under it, never the other way
    // round.
    mutable Mutex mutex;
    bool closed GUARDED_BY(mutex) = false;
    std::vector<AccessoryPtr> accessories GUARDED_BY(mutex);
    index characteristics GUARDED_BY(mutex);
    std::shared_ptr<const database> offered GUARDED_BY(mutex);
    int config GUARDED_BY(mutex) = 0;
    connectionList connections GUARDED_BY(mutex);  // the oldest first
    connectionList ended GUARDED_BY(mutex);        // threads still to be joined
    std::shared_ptr<net::TcpListener> listener GUARDED_BY(mutex);

    // Only one connection at a time can be in pair-setup; one that is silent for long loses it.
    const connection* settingUp GUARDED_BY(mutex) = nullptr;
    MonoTime setUpAsked GUARDED_BY(mutex);
    int wrongCodes GUARDED_BY(mutex) = 0;

    Lent<Publisher> self{*this};  // for the characteristics, which live longer
};

}  // namespace tarnwel::hap
