#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/log.h"
#include "base/thread.h"
#include "homekit/hap/accessory.h"
#include "internal/health/status.h"

// Supervises the loops that poll devices or keep connections to them:
//
//     auto& entry = registry.Add("lamp", "Desk lamp", {accessory});
//     entry.Go([&](const Context& context) {
//         do entry.Report(lamp.Poll(context));
//         while (Sleep(context, 30s));
//     });
namespace tarnwel::health {

inline constexpr ErrorKind ErrNoDriver{"health: no such driver to restart"};
// A failure that leaves no doubt: the connection has ended, or a cloud says the device is away.
inline constexpr ErrorKind ErrLost{"health: the device is away"};

// Who tells an entry's accessories whether their devices are there.
enum class Told : uint8_t {
    ByLoop,    // the entry, with the reports of its loop
    ByDriver,  // the driver, each by itself
};

// Must return soon after its context has ended. It may be called again, but never twice at once.
using Loop = std::function<void(const Context&)>;

class Registry;

// One device or account. It lives as long as its registry. Any thread may call it.
class Entry {
public:
    // Runs the loop on its own thread. Call it once. If the loop throws, the devices count as away
    // and the loop runs again after a pause.
    void Go(Loop loop);
    // The result of a poll or a connection. After three failures in a row, or one ErrLost, the
    // devices count as away until the next success.
    void Report(const Result<void>& outcome);
    std::function<void(const Result<void>&)> Reporter();  // Report, as a callback
    void Ready();                                         // for loops that never report

    health::Status Status() const;
    // Ends the loop and starts it again. Waits up to 15 s; a slower loop restarts when it has
    // ended.
    Result<void> Restart();

private:
    friend class Registry;

    Entry(Registry& registry, health::Status status, std::vector<hap::AccessoryPtr> accessories,
          Told told);
    void launch();
    void supervise(std::shared_ptr<Scope> current);  // runs on `thread`
    std::shared_ptr<Scope> beginRun();
    std::optional<Duration> runOnce(const Context& context);
    void tellDevices(const Result<void>& outcome) const;
    WallTime now() const;

    Registry& registry;
    const std::string name;
    const std::vector<hap::AccessoryPtr> accessories;
    const Told told;

    mutable Mutex mutex;
    Condition changed;  // signals a new run
    health::Status status GUARDED_BY(mutex);
    bool toldFailure GUARDED_BY(mutex) = false;    // the last line in the log
    std::shared_ptr<Scope> run GUARDED_BY(mutex);  // covers the loop and the pause after it

    Loop loop;  // set before the thread starts
    Thread thread;
};

// Only the owner's thread calls Add, Adding and Stop. Any thread may call List and Restart.
class Registry {
public:
    // The loops end with `context`.
    Registry(const Context& context, tarnwel::Logf logf);
    ~Registry();  // Stop

    Entry& Add(std::string kind, std::string_view name,
               std::vector<hap::AccessoryPtr> accessories = {}, Told told = Told::ByLoop);
    // Loops given during `add` start only after it has succeeded; otherwise their entries are
    // dropped. So no loop uses objects that a failed start has destroyed. `add` must not throw, and
    // nobody else may use the registry meanwhile.
    Result<void> Adding(const std::function<Result<void>()>& add);
    void Stop();  // ends the loops and waits for them

    std::vector<Status> List() const;             // in the order of Add
    Result<void> Restart(std::string_view name);  // every entry with this name

private:
    friend class Entry;

    std::vector<Entry*> entries() const;

    Scope life;
    const tarnwel::Logf logf;
    bool adding = false;

    mutable Mutex mutex;
    std::vector<std::unique_ptr<Entry>> drivers GUARDED_BY(mutex);
};

}  // namespace tarnwel::health
