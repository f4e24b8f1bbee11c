#include <algorithm>

#include "base/text.h"
#include "internal/matterbridge/device.h"
#include "matter/cluster/valve_control.h"

namespace tarnwel::matterbridge {
namespace {

namespace characteristic = hap::characteristic;
using cluster::ValveState;

constexpr dm::DeviceType waterValve{0x0042, 1};
constexpr uint8_t generalFault = 0x01;
constexpr double usualMaxSeconds = 3600;
// Longer than any valve needs, and than the pause before a time limit closes it again.
constexpr Duration closingTime = std::chrono::seconds(90);

// HomeKit's Active is the requested state, and InUse says whether water flows. They are Matter's
// target and current state.
//
// A valve with SetDuration ends by itself: its driver is told how long to open it, and counts. Any
// other has to be closed when the time is up. So the end is saved until it is closed: a restart or
// a failed close must not leave the water on.
class valve final : public device {
public:
    valve(const hap::Service& service, Clock& clock)
        : clock(clock),
          active(service.Char(characteristic::Active)),
          flow(service.Char(characteristic::InUse)),
          duration(service.Char(characteristic::SetDuration)),
          remaining(service.Char(characteristic::RemainingDuration)),
          fault(service.Char(characteristic::StatusFault)),
          control(std::make_shared<cluster::ValveControl>(clock)) {
        if (!flow) flow = active;
    }

    dm::DeviceType type() const override { return waterValve; }
    clusterList connect(const wishSink& want) override;
    void copy() override;
    void wrote(const write& what) override;

private:
    enum rank : uint8_t { durationRank, activeRank, stillOpenRank };

    std::optional<write> durationWrite(cluster::ValveControl::Seconds wanted) const;
    write openingWrite(cluster::ValveControl::Seconds time);
    write closingWrite();
    ValveState state() const { return whole(*flow) == 1 ? ValveState::Open : ValveState::Closed; }
    void copyState();
    void copyTime();

    Clock& clock;
    cluster::ValveControl::Seconds asked;  // the time of the last opening that was written

    const hap::CharacteristicPtr active;
    hap::CharacteristicPtr flow;            // InUse, if the valve has it
    const hap::CharacteristicPtr duration;  // these three may be null
    const hap::CharacteristicPtr remaining;
    const hap::CharacteristicPtr fault;
    const std::shared_ptr<cluster::ValveControl> control;
    std::optional<Timer> closing;
};

clusterList valve::connect(const wishSink& want) {
    if (limits->get(key)) {  // a power cut may have come before HomeKit's last values were saved
        active->Restore(1);
        flow->Restore(1);
    }
    control->OnOpen = [want, this](cluster::ValveControl::Seconds time) {
        want(activeRank, [this, time] { return openingWrite(time); });
    };
    control->OnClose = [want, this] { want(activeRank, [this] { return closingWrite(); }); };
    control->OnDefault = [want, this](cluster::ValveControl::Seconds wanted) {
        want(durationRank, [this, wanted] { return durationWrite(wanted); });
    };
    // Some devices accept "close" and stay open. Then Matter shows that they are.
    closing.emplace(clock, [want, this] {
        want(stillOpenRank, [this]() -> std::optional<write> {
            if (control->State().Target == ValveState::Closed) control->Report(state());
            return {};
        });
    });
    return {control};
}

std::optional<write> valve::durationWrite(cluster::ValveControl::Seconds wanted) const {
    if (!wanted || !duration) return {};
    const double max = duration->Max.value_or(usualMaxSeconds);
    const auto seconds = static_cast<int64_t>(std::min<double>(*wanted, max));
    if (seconds == whole(*duration)) return {};
    return write{duration, seconds, Format("duration {} s", seconds)};
}

write valve::openingWrite(cluster::ValveControl::Seconds time) {
    asked = time;
    write opening{active, 1, "opening"};
    if (time && duration) opening.with = {{duration.get(), int64_t{*time}}};
    return opening;
}

// If the valve stays open after its time, it is closed again.
write valve::closingWrite() {
    limits->tryAgain(key);
    closing->Set(closingTime);
    return {active, 0, "closing"};
}

void valve::wrote(const write& what) {
    const bool opened = what.to == active && what.value == hap::Value(1);
    if (opened && !duration) limits->set(key, asked);
}

void valve::copy() {
    // The device's own fault: that it doesn't answer is none of the valve.
    control->SetFault(fault && fault->Own().WholeOr() != 0 ? generalFault : 0);
    if (duration) control->SetDefaultOpenDuration(static_cast<uint32_t>(whole(*duration)));
    if (!flow->IsKnown()) return control->Report({});
    copyState();
    copyTime();
}

// Matter shows "transitioning" while HomeKit has the same target and the water hasn't followed yet.
void valve::copyState() {
    const bool isWanted = whole(*active) == 1;
    const ValveState now = state();
    const auto [current, target] = control->State();
    const bool underWay = target && isWanted == (target == ValveState::Open) && target != now;
    if (!underWay && (target || current != now)) control->Report(now);
}

void valve::copyTime() {
    const bool isThere = active->Presence() == hap::Presence::There;
    const auto [current, target] = control->State();
    if (duration) {
        const int64_t left = remaining ? whole(*remaining) : 0;
        if (current == ValveState::Open) control->SetRemaining(static_cast<uint32_t>(left));
        return;
    }
    // While HomeKit wants it open, water may still come.
    const bool isClosed = current == ValveState::Closed && whole(*active) == 0;
    if (isThere && isClosed) limits->set(key, {});
    if (target == ValveState::Closed) return;
    const auto time = limits->get(key);
    if (isThere && time) return control->CloseAt(time->end, time->seconds);
    control->SetRemaining(0);
}

}  // namespace

std::unique_ptr<device> newValve(const hap::Service& service, Clock& clock) {
    if (!service.Char(characteristic::Active)) return nullptr;
    return std::make_unique<valve>(service, clock);
}

}  // namespace tarnwel::matterbridge
