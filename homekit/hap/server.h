#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/guesses.h"
#include "base/lent.h"
#include "base/log.h"
#include "base/threads.h"
#include "homekit/hap/accessory.h"
#include "homekit/hap/store.h"
#include "platform/net/tcp.h"

namespace tarnwel::hap {

class connection;
class database;

inline constexpr ErrorKind ErrUnsaved{"hap: not saved yet"};

// Whether a server can offer these accessories together: HomeKit has rules for their ids.
Result<void> CheckAccessories(const std::vector<AccessoryPtr>& accessories);

// One accessory, or one bridge with up to 149 more behind it, as Home sees it on the network.
//
// Set the callbacks before it serves; all run with no lock held. The writes of one request to one
// accessory reach its driver in order, on one thread; accessories are written side by side. Any
// thread may call the operations.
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
    // Gets its errors, at most 20 lines a minute.
    tarnwel::Logf Logf = [](const std::string&) {};
    // Gets a line when a controller connects, pairs or fails to write.
    tarnwel::Logf Trace = [](const std::string&) {};
    std::function<void()> Changed = [] {};  // the TXT record has changed: advertise again
    std::function<Result<Bytes>(uint64_t aid, int width, int height)> Snapshot;  // a JPEG

    // Replaces the offered accessories. After a failure the earlier ones stay, except for
    // ErrUnsaved: then it offers the new ones, with the earlier list's number until a later call
    // succeeds.
    Result<void> SetAccessories(const std::vector<AccessoryPtr>& accessories);

    // Accepts connections until Close, which is no error. It must have returned before the server
    // is destroyed.
    Result<void> Serve(std::unique_ptr<net::TcpListener> listener);
    void ServeConn(std::unique_ptr<Stream> link);  // returns at once
    void Close();                                  // ends all connections without waiting
    // Call it after Close: it returns when no callback runs any more, so that the objects they use
    // may be destroyed. No callback may call it.
    void Wait() { threads.Join(); }

    bool Paired() const { return !Store->Pairings().empty(); }
    int ConfigNumber() const;
    std::vector<std::string> TXT() const;  // for the advertisement
    std::string SetupURI() const;

    void SendEvent(const Characteristic& characteristic,
                   const std::optional<Value>& value) override;
    void EndRefusal(const Characteristic& characteristic) override;

private:
    friend class connection;

    using connectionList = std::list<std::shared_ptr<connection>>;

    std::shared_ptr<const database> published() const;
    void tellRefused();  // the first of `readable`
    void sendEvent(const Characteristic& characteristic, const std::optional<Value>& value,
                   const std::function<bool(connection&)>& isFor);
    bool admit(const std::shared_ptr<connection>& arrived);
    std::shared_ptr<connection> connectionToDrop() const REQUIRES(mutex);
    bool startThread(const char* name, const std::shared_ptr<connection>& of,
                     void (connection::*run)());
    void retire(const std::shared_ptr<connection>& over);
    void identify() const;
    // Makes this the connection in pair-setup, or returns the reason to refuse it.
    std::optional<pair::Code> enterSetup(const connection& by);
    void prolongSetup();  // the phone may still ask its owner whether to add the accessory
    void leaveSetup(const connection& by, bool wrongCode);
    pair::Administered administer(const connection& by, const std::string& controller,
                                  ByteView request);
    Context pairingOf(const std::string& controller) REQUIRES(mutex);
    void cutOff(const std::vector<std::string>& controllers, const connection& except);

    Clock& clock;
    const tarnwel::Logf log;          // to Logf
    const tarnwel::Logf logShortage;  // of threads for connections
    Scope life;

    // Held during a publication and during an administrator's request, which each take several
    // steps. `mutex` may be taken under it.
    Mutex changing;

    // Guards the following members and, in each connection, the controller and its subscriptions.
    // The locks of the store and of characteristics may be taken under it, never the other way
    // round.
    mutable Mutex mutex;
    bool closed GUARDED_BY(mutex) = false;
    std::shared_ptr<const database> offered GUARDED_BY(mutex);
    int config GUARDED_BY(mutex) = 0;
    connectionList connections GUARDED_BY(mutex);  // the oldest first
    std::shared_ptr<net::TcpListener> listener GUARDED_BY(mutex);
    std::map<std::string, Scope> pairings GUARDED_BY(mutex);  // by controller; see Session::Paired

    const connection* settingUp GUARDED_BY(mutex) = nullptr;  // the only one in pair-setup
    std::string setupDevice GUARDED_BY(mutex);                // as net::DeviceOf
    MonoTime setupEnd GUARDED_BY(mutex);                      // then another one may take its turn
    bool setupAwaited GUARDED_BY(mutex) = false;  // another one has asked during its turn
    Guesses wrongCodes GUARDED_BY(mutex);

    // Values that may be read again, and when those who were refused them are told.
    std::deque<std::pair<MonoTime, key>> readable GUARDED_BY(mutex);

    std::atomic<int> freeDriverThreads = 64;  // for the calls of drivers

    Lent<Publisher> self{*this};  // for the characteristics, which may outlive the server
    Threads threads;              // of the connections
    Timer telling{clock, [this] { tellRefused(); }};
};

}  // namespace tarnwel::hap
