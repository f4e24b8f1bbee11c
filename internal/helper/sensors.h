#pragma once

#include <memory>
#include <vector>

#include "internal/helper/kind.h"
#include "internal/helper/sensor_run.h"
#include "internal/helper/values.h"
#include "matter/cluster/sensors.h"

namespace tarnwel::helper {

// Made-up sensors: an average, a change per hour, or the time that something was on today. The
// figure is shown as a temperature, and a contact opens while it is beyond a threshold.
class sensors final : public recordKind<Sensor> {
public:
    sensors(core& shared, values& values);
    Result<void> Add(const AddEndpoint& add, const Moment& start) override;

private:
    struct endpoints {
        std::shared_ptr<cluster::TemperatureMeasurement> Value;
        std::shared_ptr<cluster::BooleanState> No;
    };

    Sensor current(int sensor) const REQUIRES(shared.mutex) override;
    Result<void> apply(int sensor, const Sensor& next, change& after)
        REQUIRES(shared.mutex) override;
    void update(const Moment& now, change& after) REQUIRES(shared.mutex);
    settingValue figure(int sensor) const;  // in hundredths

    values& from;
    std::vector<endpoints> all;
    std::vector<sensorRun> runs GUARDED_BY(shared.mutex);
};

}  // namespace tarnwel::helper
