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

// Returns soon after its context has ended. It may be called again, but never twice at once.
using Loop = std::function<void(const Context&)>;

class Registry;

// One device or account. It lives as long as its registry; any thread may call it.
class Entry {
public:
    // Runs the loop on a thread of its own; to be called once. An exception that leaves the loop
    // makes the accessories unreachable, and the loop runs again after a pause.
    void Go(Loop loop);
    // The outcome of a poll or a connection. From the third failure in a row until the next success
    // Home shows the accessories as not responding.
    void Report(const Result<void>& outcome);
    std::function<void(const Result<void>&)> Reporter();  // Report, as a callback
    void Ready();                                         // for those that never report

    health::Status Status() const;
    // Ends the loop and starts it again. Waits 15 s for that; a slower one restarts when it can.
    Result<void> Restart();

private:
    friend class Registry;

    Entry(Registry& registry, health::Status status, std::vector<hap::AccessoryPtr> accessories);
    void launch();
    void supervise(std::shared_ptr<Scope> current);  // runs on `thread`
    std::shared_ptr<Scope> beginRun();
    std::optional<Duration> runOnce(const Context& context);
    void showReachability();
    WallTime now() const;

    Registry& registry;
    const std::string name;
    const std::vector<hap::AccessoryPtr> accessories;

    mutable Mutex mutex;
    Condition changed;  // another run has begun
    health::Status status GUARDED_BY(mutex);
    bool down GUARDED_BY(mutex) = false;
    std::shared_ptr<Scope> run GUARDED_BY(mutex);  // of the loop and the pause after it

    Loop loop;  // set before the thread starts
    Thread thread;
};

// Add, Adding and Stop are for the thread that owns it, List and Restart for any.
class Registry {
public:
    // The loops end with `context`.
    Registry(const Context& context, tarnwel::Logf logf);
    ~Registry();  // Stop

    Entry& Add(std::string kind, std::string_view name,
               std::vector<hap::AccessoryPtr> accessories = {});
    // Loops that are given during `add` begin only when it has succeeded; otherwise its entries are
    // dropped. So no loop runs on what a failed start has destroyed. `add` must not throw, and
    // nobody else may use the registry meanwhile.
    Result<void> Adding(const std::function<Result<void>()>& add);
    void Stop();  // ends the loops and waits for them

    std::vector<Status> List() const;             // in the order of Add
    Result<void> Restart(std::string_view name);  // every entry of this name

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
