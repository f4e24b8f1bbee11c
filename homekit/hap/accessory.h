#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"
#include "homekit/hap/types.h"
#include "homekit/hap/value.h"

namespace tarnwel::hap {

class Characteristic;

// What a controller may do with a characteristic; joined with |.
using Permissions = uint8_t;
inline constexpr Permissions Read = 1;           // "pr"
inline constexpr Permissions Write = 2;          // "pw"
inline constexpr Permissions Notify = 4;         // "ev"
inline constexpr Permissions WriteResponse = 8;  // "wr": a write is answered with a value
inline constexpr Permissions TimedWrite = 16;    // "tw"

// A value that is being written to a characteristic.
struct Written {
    const Characteristic* To;
    hap::Value Value;
};

// The writer: the controller's pairing id, the secret that its connection shares with us, and
// everything else that it writes with the same request.
struct Session {
    std::string Controller;
    Bytes Shared;
    std::string Peer = {};  // where it connected from: "10.0.0.7:51820", "[fe80::1%eth0]:51820"
    std::optional<Context> Pairing = {};  // see Paired
    std::vector<Written> Request = {};    // all its writes to this accessory, in order

    // Ends when the controller is removed. A write may open something for the controller, such as a
    // camera's view. That must end with this context, even long after the connection.
    Context Paired(Clock& clock) const { return Pairing ? *Pairing : Context::Root(clock); }
    // The value that the same request writes to another characteristic, before or after this one.
    std::optional<hap::Value> AlsoWrites(const Characteristic& other) const;
};

// Handles a value that a controller writes, and returns the value to keep, which also answers a
// write with WriteResponse. A function that returns only success or failure fits too: then the
// written value is kept. So does one that needs no Session.
class WriteHandler {
public:
    WriteHandler() = default;
    template <class Function>
    WriteHandler(Function function)
        : handle([function = std::move(function)](const Value& written,
                                                  const Session& writer) mutable -> Result<Value> {
              const auto call = [&] {
                  if constexpr (std::is_invocable_v<Function&, const Value&, const Session&>) {
                      return function(written, writer);
                  } else {
                      return function(written);
                  }
              };
              if constexpr (std::is_same_v<decltype(call()), Result<void>>) {
                  TRY(call());
                  return written;
              } else {
                  return call();
              }
          }) {}

    explicit operator bool() const { return handle != nullptr; }
    Result<Value> operator()(const Value& written, const Session& writer = {}) const {
        return handle(written, writer);
    }

private:
    std::function<Result<Value>(const Value&, const Session&)> handle;
};

// Identifies one characteristic on a server.
struct key {
    uint64_t aid = 0;
    uint64_t iid = 0;
    auto operator<=>(const key&) const = default;
};

// Sends the events of published characteristics: the accessory server.
class Publisher {
public:
    virtual ~Publisher() = default;
    // Sends the value to every subscribed connection. Without a value, it sends the one that the
    // characteristic has when the event's turn comes. Never waits.
    virtual void SendEvent(const Characteristic& characteristic,
                           const std::optional<Value>& value) = 0;
    // Soon sends its value to the subscribers whose read was refused, if they may read it then and
    // haven't heard it since.
    virtual void EndRefusal(const Characteristic&) {}
};

// Whether the device behind an accessory is there.
enum class Presence : uint8_t {
    Unheard,  // it hasn't answered since the start, or since the way to it was cut
    There,
    Away,
};

// The third missed answer in a row means that a device is away: a single one says little.
inline constexpr int MissedUntilAway = 3;

// Follows an accessory from inside the program.
class Watcher {
public:
    virtual ~Watcher() = default;
    // One of its values or its presence has changed, for any reason. Called on the thread that
    // made the change, which may hold a driver's lock: only note the change, wake a thread, and
    // return.
    virtual void Changed() = 0;
};

// The watchers of one object. Ignores those that no longer exist.
class watcherList {
public:
    void add(std::weak_ptr<Watcher> watcher);
    void tell() const;  // with no lock held

private:
    mutable Mutex mutex;
    std::vector<std::weak_ptr<Watcher>> all GUARDED_BY(mutex);
};

// One value of a service: its limits, its current value, and what happens when Home writes it.
//
// The driver that made it sets the fields before publication and keeps it for the whole run. After
// that, any thread may use the operations. Callbacks run with no lock held.
class Characteristic {
public:
    // Without an initial value it has none until one is stored.
    Characteristic(std::string type, ValueFormat format, Permissions perms,
                   const hap::Value& initial);

    const std::string Type;  // one of characteristic::…, or a whole UUID
    uint64_t IID = 0;        // 0 until it is numbered
    const ValueFormat Format;
    Permissions Perms;
    std::string Unit;  // one of unit::…, or none
    std::optional<double> Min;
    std::optional<double> Max;
    std::optional<double> Step;
    size_t MaxLen = 0;                 // of a text, in characters; 0 is HomeKit's own limit
    std::vector<int64_t> ValidValues;  // none allows any

    WriteHandler OnWrite;
    bool AnswersEachWriter = false;  // each controller reads back the result of its own write
    // The device tells it later than that it is there, such as a sleeping camera's battery.
    bool ComesLate = false;
    // Called for every read by a controller.
    std::function<Result<hap::Value>()> OnRead;

    hap::Value Value() const;
    // The value that a controller has just written, while the driver handles it; else the current
    // value.
    hap::Value Wanted() const;
    void SetValue(const hap::Value& value);  // stores; a change goes to the subscribed controllers
    void Update(const hap::Value& value);    // stores without an event
    // Stores the value of the last run, unless the driver has already stored one in this run.
    void Restore(const hap::Value& last);
    void Send(const hap::Value& value) const;  // sends without storing, as for a button
    // False while a reading is made up: its device hasn't answered, and has told none in this run
    // or the last. Then nobody is told it, and Matter shows no value. A switch's state is known.
    bool IsKnown() const;
    // Whether controllers may read it: it is known, and its device isn't away. Otherwise they get
    // the status Unreachable.
    bool IsTold() const;
    // Whether the driver decides the value, and no device tells it: the kind of a TV's input.
    bool IsFixed() const;

    void Watch(std::weak_ptr<Watcher> watcher) { watchers.add(std::move(watcher)); }

    hap::Presence Presence() const { return presence; }  // of the accessory's device
    uint64_t Outages() const { return outages; }         // how often it was cut off or went away
    // The driver's value, even if Value shows a fault because the device isn't There.
    hap::Value Own() const;

    // For the accessory.

    void setPresence(hap::Presence now);

    // For the accessory server.

    struct stored {
        hap::Value value;  // as the driver accepted it
        bool changed;      // an event must be sent
    };

    void publish(std::weak_ptr<Publisher> by, uint64_t accessory);
    key name() const;
    Result<hap::Value> read();  // asks OnRead and keeps its answer
    // Converts a controller's value to the format's kind; nothing when it is refused.
    std::optional<hap::Value> coerce(const hap::Value& written) const;
    // The same, after checks of permission and reachability. The error is a Status.
    Result<hap::Value> checkWrite(const hap::Value& written, bool reachable) const;
    // Passes a checked value to the driver and stores it, unless the driver has meanwhile stored a
    // newer one. Sends no event.
    Result<stored> write(const hap::Value& value, const Session& writer);
    void sendEvent() const;

private:
    class wish;

    void endRefusal() const;

    uint64_t generation() const;  // counts the driver's stores, even of the same value
    // True if the value changed. Stores nothing if the generation is no longer `expected`.
    bool store(const hap::Value& value, std::optional<uint64_t> expected = {});
    hap::Value shown() const REQUIRES(mutex);
    std::shared_ptr<Publisher> publishedBy() const;
    std::optional<hap::Value> coerceWhole(const hap::Value& written) const;
    bool inRange(double number) const;
    size_t maxCharacters() const;

    mutable Mutex mutex;
    hap::Value value GUARDED_BY(mutex);
    uint64_t stores GUARDED_BY(mutex) = 0;
    bool isInitial GUARDED_BY(mutex) = true;  // no value has been stored
    std::optional<hap::Value> wanted GUARDED_BY(mutex);
    uint64_t wishes GUARDED_BY(mutex) = 0;
    std::atomic<hap::Presence> presence = hap::Presence::There;  // changes under the mutex
    std::atomic<uint64_t> outages = 0;
    std::weak_ptr<Publisher> publisher GUARDED_BY(mutex);
    uint64_t aid GUARDED_BY(mutex) = 0;
    watcherList watchers;
};

using CharacteristicPtr = std::shared_ptr<Characteristic>;

struct Service {
    std::string Type;
    uint64_t IID = 0;  // 0 until it is numbered
    bool Primary = false;
    bool Hidden = false;
    std::vector<std::shared_ptr<Service>> Linked;
    std::vector<CharacteristicPtr> Chars;

    CharacteristicPtr Char(TypeCode type) const;  // the first of this type, or none
};

using ServicePtr = std::shared_ptr<Service>;

struct Accessory {
    uint64_t AID = 0;
    bool IsVirtual = false;  // there is no device: its driver saves what controllers write
    std::vector<ServicePtr> Services;  // the accessory information service first, with IID 1

    ServicePtr Service(TypeCode type) const;  // the first of this type, or none
    // Gives every service and characteristic without an instance id a new one, in order, above the
    // largest existing one.
    void Number();

    // The device's presence decides what HomeKit and Matter show. Only what is heard from the
    // device changes it. An accessory without a device is always There. While it isn't There, its
    // StatusFault characteristics show 1; otherwise they show the device's own faults.
    hap::Presence Presence() const { return presence; }
    // Whether commands may reach it. Silence since the start is no reason against it.
    bool Reachable() const { return presence != hap::Presence::Away; }

    // Nobody has heard from the device yet, or not since the way to it was cut. What it told last
    // stands.
    void Await();
    // The following return true if this has changed its presence. Call Answered after the device's
    // values are stored.
    bool Answered();
    bool Missed();  // it didn't answer
    // Its connection has ended or couldn't be opened. What it told last stands, with the fault; at
    // the third time in a row it is away.
    bool Disconnected();
    bool Lost();  // it is away for certain: its cloud says so

    // Reports changes of its presence and of every characteristic that it has now.
    void Watch(const std::weak_ptr<Watcher>& watcher);

private:
    bool become(hap::Presence now) REQUIRES(changing);

    Mutex changing;  // also held while the faults follow, so that they end with the last change
    int missed GUARDED_BY(changing) = 0;
    std::atomic<hap::Presence> presence = hap::Presence::There;
    watcherList watchers;
};

using AccessoryPtr = std::shared_ptr<Accessory>;

// Writes to one of the accessory's characteristics as a controller does: the same checks, the
// driver's callback on this thread, the store, and an event for all subscribers. Returns the value
// as the driver accepted it. StatusOf the error is the status that a controller would get.
Result<Value> WriteAsController(const Accessory& accessory, Characteristic& characteristic,
                                const Value& value, const Session& writer = {});

// Presses the service's button: 0 once, 1 twice, 2 long. False when it has no such button or press.
inline constexpr int SinglePress = 0;
bool Press(const Service& service, int event);

}  // namespace tarnwel::hap
