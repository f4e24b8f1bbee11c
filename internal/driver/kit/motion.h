#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/clock.h"
#include "base/mutex.h"
#include "homekit/hap/builder.h"

namespace tarnwel::driver {

// The motion sensor of a camera that reports when motion begins, but not reliably when it ends. So
// each report shows motion for a while. Any thread may call it.
class MotionSensor {
public:
    // Adds the part "motion", named "CAMERA Motion". A camera that records has Status Active too.
    // `record` gets true with every report and false at the end. It runs under the same lock as the
    // change for Home, so that the two always agree; it must not wait or call back. `clock` must
    // outlive the sensor.
    MotionSensor(hap::Builder& builder, const std::string& camera, Clock& clock,
                 std::function<void(bool moving)> record = {});

    const hap::ServicePtr Service;

    void Detect(Duration hold);   // shows motion for this long from now
    void Shorten(Duration hold);  // ends motion after this time at the latest
    bool Moving() const;          // shows motion now
    void SetFault(bool fault) const;
    void Close();  // no calls and events after it

private:
    void endAt(MonoTime time) REQUIRES(mutex);
    void expire();

    Clock& clock;
    const std::function<void(bool)> record;
    const hap::CharacteristicPtr detected;

    mutable Mutex mutex;
    std::optional<MonoTime> until GUARDED_BY(mutex);  // while there is motion
    bool closed GUARDED_BY(mutex) = false;

    Timer timer{clock, [this] { expire(); }};
};

}  // namespace tarnwel::driver
