#pragma once

#include <cstdint>
#include <vector>

#include "base/clock.h"
#include "base/mutex.h"
#include "homekit/hap/accessory.h"

namespace tarnwel::driver {

// What Home shows of a value that it can write and a device reports. A written value stands until
// the device has reported it or the patience is over. What the device says of the time before is
// not shown meanwhile: each old value would go out as an event, and set off automations.
//
//     Hold power{clock, hap::On()};
//
//     power.Char->OnWrite = [this](const hap::Value& on) -> Result<void> {
//         const auto write = power.Write(on);
//         auto sent = client.SetPower(life, on.TruthOr());
//         if (!sent) power.Fail(write);
//         return sent;
//     };
//
//     power.Ask();
//     TRY(const auto status, client.Status(context));
//     power.Answer(status.On);
//
// Who answers Home at once gives the sending to a HeldWish (kit/wish.h).
//
// Any thread may call it, also with a lock held.
class Hold {
public:
    // The time of a cloud that takes long to carry out what it has accepted.
    static constexpr Duration CloudPatience = std::chrono::seconds(60);

    // For so long after a report an answer may still tell what was before it: the `lag` of a
    // cloud's answers behind its events.
    Hold(Clock& clock, hap::CharacteristicPtr shown, Duration patience = CloudPatience,
         Duration lag = {});

    // Home has written this, and it goes to the device now or soon. Gives the write's number.
    uint64_t Write(const hap::Value& value);
    // The same in place of the latest write, which was never sent.
    uint64_t Rewrite(const hap::Value& value);
    // That write didn't reach the device. If it was the last, the reported value shows again.
    void Fail(uint64_t write);
    // Nobody knows whether it did. If it was the last, whatever is reported next shows, and what
    // was reported before if nothing is for a while.
    void Lose(uint64_t write);

    // What the device tells of its own accord.
    void Report(const hap::Value& value);
    // What a poll is told. An answer is dropped if a write or a report has come since the question.
    void Ask();
    void Answer(const hap::Value& value);

    const hap::CharacteristicPtr Char;

private:
    struct expected {
        hap::Value value;
        uint64_t write;  // that it is expected for; 0 for what was reported before
    };

    uint64_t write(const hap::Value& value) REQUIRES(mutex);
    void take(const hap::Value& value) REQUIRES(mutex);
    void release() REQUIRES(mutex);
    void expire();

    Clock& clock;
    const Duration patience;
    const Duration lag;

    mutable Mutex mutex;  // also held while a value is shown, so that the newest is the last
    uint64_t writes GUARDED_BY(mutex) = 0;
    bool overtaken GUARDED_BY(mutex) = false;  // the question that is under way
    hap::Value reported GUARDED_BY(mutex);     // nothing before the first report
    hap::Value outdated GUARDED_BY(mutex);     // by the latest report
    MonoTime lagOver GUARDED_BY(mutex);
    // While a written value stands: what the device may still report before it, the oldest first,
    // and at the end that value.
    std::vector<expected> awaited GUARDED_BY(mutex);
    MonoTime until GUARDED_BY(mutex);

    Timer patienceOver{clock, [this] { expire(); }};
};

}  // namespace tarnwel::driver
