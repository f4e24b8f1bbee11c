#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "base/mutex.h"
#include "homekit/hap/accessory.h"

namespace tarnwel::driver {

// The value that Home shows when Home can write it and the device reports it. A written value stays
// until the device has reported it or `patience` is over. Older values that the device still
// reports meanwhile are not shown: each would reach Home as an event and trigger automations.
//
//     Hold power{clock, hap::On(), Hold::DevicePatience};
//
//     power.Char->OnWrite = [this](const hap::Value& on) {
//         return power.Send(on, [&] { return client.SetPower(life, on.TruthOr()); });
//     };
//
//     power.Ask();
//     TRY(const auto status, client.Status(context));
//     power.Answer(status.On);
//
// A driver that answers Home at once passes the sending to a HeldWish (kit/wish.h).
//
// Any thread may call it, also with a lock held.
class Hold {
public:
    // For devices that report at once what they do.
    static constexpr Duration DevicePatience = std::chrono::seconds(5);
    // For clouds that are slow to carry out an accepted command.
    static constexpr Duration CloudPatience = std::chrono::seconds(60);

    // `lag` is how far a cloud's answers are behind its events: for that long after a report, an
    // answer with another value is dropped. So ask again when that time is over.
    //
    // `show` is for a value that Home shows and writes in another way, such as by several switches.
    // It brings the value of Char into Home, also a written one once the device has that.
    Hold(Clock& clock, hap::CharacteristicPtr value, Duration patience = CloudPatience,
         Duration lag = {}, std::function<void()> show = {});

    // Home writes this value, and `send` passes it to the device. If that fails, the value from
    // before shows again.
    Result<void> Send(const hap::Value& value, const std::function<Result<void>()>& send);

    // The parts of Send. Write returns the write's number, for one of the three after it.
    uint64_t Write(const hap::Value& value);
    void Sent(uint64_t write);  // the device has it, so its patience begins
    void Fail(uint64_t write);  // it didn't reach the device
    // It may or may not have reached the device. If it was the last one, the next report shows;
    // without one, the value from before shows again after a while.
    void Lose(uint64_t write);
    bool IsLatest(uint64_t write) const;

    // The device reports a value by itself.
    void Report(const hap::Value& value);
    // Call Ask before a poll and Answer with its result. The answer is dropped if a write or a
    // report came in between.
    void Ask();
    void Answer(const hap::Value& value);

    const hap::CharacteristicPtr Char;

private:
    struct expected {
        hap::Value value;
        uint64_t write;  // the write that sets it; 0 for the value from before
    };
    // What Home has written, until the device has done it or its patience is over.
    struct wish {
        // The values that the device may still report, the oldest first, with the written one last.
        std::vector<expected> path;
        MonoTime until = MonoTime::max();  // later reports are true
        bool heard = false;                // a report, since the last write
        bool lost = false;                 // the last write, perhaps
        uint64_t outages = 0;              // of the device, so far
    };

    void set(const hap::Value& value) REQUIRES(mutex);
    void take(const hap::Value& value) REQUIRES(mutex);
    void await() REQUIRES(mutex);
    bool wasAway() REQUIRES(mutex);
    // Shows the latest report. If there was none yet, it shows the other value, or changes nothing.
    void release(const hap::Value& unlessReported = {}) REQUIRES(mutex);
    void expire();

    const std::function<void()> show;  // none if Home has Char itself
    Clock& clock;
    const Duration patience;
    const Duration lag;

    mutable Mutex mutex;  // also held while a value is shown, so that the newest is the last
    uint64_t writes GUARDED_BY(mutex) = 0;
    bool overtaken GUARDED_BY(mutex) = false;  // a write or report came after the latest Ask
    hap::Value reported GUARDED_BY(mutex);     // nothing before the first report
    MonoTime lagOver GUARDED_BY(mutex);
    std::optional<wish> waiting GUARDED_BY(mutex);

    Timer patienceOver{clock, [this] { expire(); }};
};

}  // namespace tarnwel::driver
