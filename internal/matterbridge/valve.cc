#include <algorithm>
#include <limits>

#include "base/text.h"
#include "internal/matterbridge/device.h"
#include "internal/matterbridge/valve_times.h"
#include "matter/cluster/valve_control.h"

namespace tarnwel::matterbridge {

namespace {

namespace characteristic = hap::characteristic;
using cluster::ValveState;

constexpr dm::DeviceType waterValve{0x0042, 1};
constexpr uint8_t generalFault = 0x01;
constexpr double minSeconds = 1;
constexpr double usualMaxSeconds = 3600;
constexpr Duration untilNextTry = std::chrono::minutes(1);

// HomeKit's Active is the requested state, and InUse says whether water flows. They are Matter's
// target and current state.
//
// Water that a controller turned on for a limited time must stop. The cluster counts that time, but
// forgets it after a restart or a failed close. So the time is also saved until the valve is
// closed.
class valve final : public device {
public:
    valve(const hap::Service& service, Clock& clock)
        : clock(clock),
          active(service.Char(characteristic::Active)),
          inUse(service.Char(characteristic::InUse)),
          duration(service.Char(characteristic::SetDuration)),
          fault(service.Char(characteristic::StatusFault)),
          control(std::make_shared<cluster::ValveControl>(clock)) {}

    dm::DeviceType type() const override { return waterValve; }
    clusterList connect(const wishSink& want) override;
    void copy(hap::Presence now) override;
    void keepTimeIn(valveTimes& kept, const std::string& by) override {
        times = &kept;
        key = by;
    }

private:
    enum rank : uint8_t { durationRank, activeRank };

    std::optional<write> durationWrite(cluster::ValveControl::Seconds wanted) const;
    write activeWrite(bool open);
    void settle();
    void keepTime();

    Clock& clock;
    valveTimes* times = nullptr;
    std::string key;
    hap::Presence seen = hap::Presence::Unheard;
    MonoTime nextTry;  // when to try again to close it after its time

    const hap::CharacteristicPtr active;
    const hap::CharacteristicPtr inUse;  // these three may be null
    const hap::CharacteristicPtr duration;
    const hap::CharacteristicPtr fault;
    const std::shared_ptr<cluster::ValveControl> control;
};

clusterList valve::connect(const wishSink& want) {
    control->OnOpen = [want, this](cluster::ValveControl::Seconds time) {
        want(activeRank, [this, time] {
            times->set(key, time);
            auto opening = activeWrite(true);
            // Otherwise a sprinkler would close it after its default time.
            if (time && duration) opening.with = {{duration.get(), int64_t{*time}}};
            return opening;
        });
    };
    control->OnClose = [want, this] { want(activeRank, [this] { return activeWrite(false); }); };
    control->OnDefault = [want, this](cluster::ValveControl::Seconds wanted) {
        want(durationRank, [this, wanted] { return durationWrite(wanted); });
    };
    return {control};
}

std::optional<write> valve::durationWrite(cluster::ValveControl::Seconds wanted) const {
    if (!wanted || !duration) return {};
    const bool bounded = duration->Min && duration->Max >= duration->Min;
    const double min = bounded && *duration->Min > 0 ? *duration->Min : minSeconds;
    const double max = bounded ? *duration->Max : usualMaxSeconds;
    const auto seconds = static_cast<int64_t>(std::min(std::max<double>(*wanted, min), max));
    if (seconds == whole(*duration)) return {};
    return write{duration, seconds, Format("duration {} s", seconds)};
}

write valve::activeWrite(bool open) {
    if (open) return {active, 1, "opening"};
    return {active, 0, "closing", [this] { nextTry = clock.Now().Mono + untilNextTry; }};
}

void valve::copy(hap::Presence now) {
    const hap::Presence before = std::exchange(seen, now);
    if (now == hap::Presence::Unheard) return control->Report({});
    control->SetFault(fault && whole(*fault) != 0 ? generalFault : 0);
    if (duration) {
        const int64_t seconds =
            std::clamp<int64_t>(whole(*duration), 0, std::numeric_limits<uint32_t>::max());
        control->SetDefaultOpenDuration(static_cast<uint32_t>(seconds));
    }
    settle();
    if (before != hap::Presence::There) nextTry = {};
    if (now == hap::Presence::There) keepTime();
}

// Matter shows "transitioning" while HomeKit has the same target and the water hasn't followed yet.
void valve::settle() {
    const bool flows = whole(inUse ? *inUse : *active) == 1;
    const bool asked = whole(*active) == 1;
    const ValveState now = flows ? ValveState::Open : ValveState::Closed;
    const auto [current, target] = control->State();
    const bool underWay = target && asked == (target == ValveState::Open) && target != now;
    if (!underWay && (target || current != now)) control->Report(now);
}

void valve::keepTime() {
    const auto state = control->State().Current;
    // While HomeKit wants it open, water may still come.
    if (state == ValveState::Closed && whole(*active) == 0) return times->set(key, {});
    const auto time = times->get(key);
    if (!time || state != ValveState::Open || control->Remaining()) return;
    control->Resume(time->seconds, std::max(time->end, nextTry) - clock.Now().Mono);
}

}  // namespace

std::unique_ptr<device> newValve(const hap::Service& service, Clock& clock) {
    if (!service.Char(characteristic::Active)) return nullptr;
    return std::make_unique<valve>(service, clock);
}

}  // namespace tarnwel::matterbridge
