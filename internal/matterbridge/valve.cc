#include <algorithm>
#include <limits>

#include "base/text.h"
#include "internal/matterbridge/device.h"
#include "matter/cluster/valve_control.h"

namespace tarnwel::matterbridge {

namespace {

namespace characteristic = hap::characteristic;
using cluster::ValveState;

constexpr dm::DeviceType waterValve{0x0042, 1};
constexpr uint8_t generalFault = 0x01;
constexpr double minSeconds = 1;
constexpr double usualMaxSeconds = 3600;

// HomeKit's Active is what was asked for and InUse whether water flows: Matter's target and current
// state.
class valve final : public device {
public:
    valve(const hap::Service& service, Clock& clock)
        : active(service.Char(characteristic::Active)),
          inUse(service.Char(characteristic::InUse)),
          duration(service.Char(characteristic::SetDuration)),
          fault(service.Char(characteristic::StatusFault)),
          control(std::make_shared<cluster::ValveControl>(clock)) {}

    dm::DeviceType type() const override { return waterValve; }
    clusterList connect(const wishSink& want) override;
    void copy() override;

private:
    enum rank : uint8_t { durationRank, activeRank };

    std::optional<write> durationWrite(cluster::ValveControl::Seconds wanted) const;
    std::optional<write> activeWrite(bool open) const;
    void settle();

    const hap::CharacteristicPtr active;
    const hap::CharacteristicPtr inUse;  // these three may be missing
    const hap::CharacteristicPtr duration;
    const hap::CharacteristicPtr fault;
    const std::shared_ptr<cluster::ValveControl> control;
};

clusterList valve::connect(const wishSink& want) {
    // The cluster counts the time of this opening itself, and closes at its end.
    control->OnOpen = [want, this](auto) {
        want(activeRank, [this] { return activeWrite(true); });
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

std::optional<write> valve::activeWrite(bool open) const {
    const int wanted = open ? 1 : 0;
    if (wanted == whole(*active)) return {};
    return write{active, wanted, open ? "opening" : "closing"};
}

void valve::copy() {
    control->SetFault(fault && whole(*fault) != 0 ? generalFault : 0);
    if (duration) {
        const int64_t seconds =
            std::clamp<int64_t>(whole(*duration), 0, std::numeric_limits<uint32_t>::max());
        control->SetDefaultOpenDuration(static_cast<uint32_t>(seconds));
    }
    settle();
}

// Matter shows "transitioning" for as long as HomeKit is asked for the same and the water hasn't
// followed yet.
void valve::settle() {
    const bool flows = whole(inUse ? *inUse : *active) == 1;
    const bool asked = whole(*active) == 1;
    const ValveState now = flows ? ValveState::Open : ValveState::Closed;
    const auto [current, target] = control->State();
    const bool underWay = target && asked == (target == ValveState::Open) && target != now;
    if (!underWay && (target || current != now)) control->Report(now);
}

}  // namespace

std::unique_ptr<device> newValve(const hap::Service& service, Clock& clock) {
    if (!service.Char(characteristic::Active)) return nullptr;
    return std::make_unique<valve>(service, clock);
}

}  // namespace tarnwel::matterbridge
