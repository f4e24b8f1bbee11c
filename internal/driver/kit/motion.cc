/*
 * Turns single reports of motion into a state with an end. Detect and Shorten move the end in
 * `until` and set the timer to it, and expire() clears the state once that time has really come.
 * The recorder and the characteristic change together under the mutex.
 */
#include "internal/driver/kit/motion.h"

#include <utility>

namespace tarnwel::driver {

MotionSensor::MotionSensor(hap::Builder& builder, const std::string& camera, Clock& clock,
                           std::function<void(bool)> record)
    : Service(builder.Add("motion", hap::service::MotionSensor,
                          {hap::Name(camera + " Motion"), hap::MotionDetected(), hap::StatusFault(),
                           record ? hap::StatusActive() : nullptr})),
      clock(clock),
      record(std::move(record)),
      detected(Service->Char(hap::characteristic::MotionDetected)) {
    SetFault(true);  // until the camera has been heard
}

void MotionSensor::Detect(Duration hold) {
    const MutexLock lock(mutex);
    if (closed) return;
    if (record) record(true);  // first: the hub asks for the recording when it hears of motion
    endAt(clock.Now().Mono + hold);
    detected->SetValue(true);
}

void MotionSensor::Shorten(Duration hold) {
    const MutexLock lock(mutex);
    const auto end = clock.Now().Mono + hold;
    // Only an earlier end counts: with 2 seconds left, a hold of 5 changes nothing. Without motion
    // there is nothing to shorten.
    if (until && end < *until) endAt(end);
}

bool MotionSensor::Moving() const {
    const MutexLock lock(mutex);
    return until.has_value();
}

void MotionSensor::SetFault(bool fault) const {
    Service->Char(hap::characteristic::StatusFault)->SetValue(fault ? 1 : 0);
}

void MotionSensor::Close() {
    const MutexLock lock(mutex);
    closed = true;
    // With `until` empty, an expire() that already waits for the lock returns without an event.
    until.reset();
    timer.Stop();
}

void MotionSensor::endAt(MonoTime time) {
    until = time;
    timer.SetAt(time);
}

void MotionSensor::expire() {
    const MutexLock lock(mutex);
    if (!until || clock.Now().Mono < *until) return;  // a new report came while the timer fired
    until.reset();
    detected->SetValue(false);
    if (record) record(false);
}

}  // namespace tarnwel::driver
