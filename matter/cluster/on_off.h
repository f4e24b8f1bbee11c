#pragma once

#include <functional>
#include <optional>

#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

// The switch of a plug, a light or one of the helper's buttons, with the timed-off countdown of
// lights in tenths of a second.
class OnOff final : public Reporting {
public:
    // `clock` must outlive the cluster.
    OnOff(bool on, Clock& clock);

    // Called with each new value after it is reported, with no lock held and on the thread that
    // changed it: the clock's thread when the time is up. Set it before the cluster is in use.
    std::function<void(bool on)> OnChange;
    // The same for a controller's On or Off that changes nothing here: the device may be in another
    // state.
    std::function<void(bool on)> OnRepeat;
    // Called when a controller has set the time after which it turns off.
    std::function<void()> OnTimer;

    bool On() const;
    // How long it stays on, rounded up. None: without end.
    std::optional<uint32_t> SecondsLeft() const;
    // Goes on with a time that began earlier and ends at `end`, unless it is off or has another.
    void Resume(MonoTime end);
    // Has the effect of a controller's On or Off.
    void Set(bool on);
    // Carries out an On or Off that came through the level cluster, which isn't told.
    void Report(bool on);

    // Sets the level cluster's callback. It is called for every change except Report's.
    void Couple(std::function<void(bool on)> level);

    const dm::Info& Info() const override;
    Result<dm::Response> Invoke(const dm::Ctx&, uint32_t command, const tlv::Node& fields) override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) override;

private:
    struct values {
        bool on = false;
        bool globalScene = true;
        uint16_t onTime = 0;  // tenths of a second, as the next
        uint16_t offWait = 0;
    };
    struct timedOff {
        bool onlyWhenOn = false;
        uint16_t onTime = 0;
        uint16_t offWait = 0;
    };

    void run(uint32_t command, const timedOff& times, bool local);
    void tick();
    void plan() REQUIRES(mutex);
    void tell(const values& before, const values& after, bool local);

    values now GUARDED_BY(mutex);
    std::optional<uint8_t> startUp GUARDED_BY(mutex);  // 0 off, 1 on, 2 toggle
    std::function<void(bool)> level GUARDED_BY(mutex);
    Clock& clock;
    StepTimer timer GUARDED_BY(mutex);
};

// Whether a command for a light's level or colour is carried out. While the light is off, that
// needs the first bit of the cluster's `options`, which the command may override.
bool Executes(const OnOff* light, uint8_t options, uint8_t mask, uint8_t override);

}  // namespace tarnwel::cluster
