#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

enum class ValveState : uint8_t { Closed = 0, Open = 1, Transitioning = 2 };

// A water valve that the device moves. An opening's time counts once the device has accepted it:
// either the device counts it and ends the opening by itself, or the cluster does.
class ValveControl final : public Reporting {
public:
    using Seconds = std::optional<uint32_t>;  // none: without end

    // `clock` must outlive the cluster.
    explicit ValveControl(Clock& clock) : clock(clock), timer(clock, [this] { runOut(); }) {}

    // Commands for the device, and the default time that a controller chose. Called with no lock
    // held; OnClose may run on the clock's thread. Set them before the cluster is in use.
    std::function<void(Seconds duration)> OnOpen;
    std::function<void()> OnClose;
    std::function<void(Seconds duration)> OnDefault;

    struct States {
        std::optional<ValveState> Current;
        std::optional<ValveState> Target;  // none once the device has reached it
    };
    States State() const;

    // Takes the state that the device reports; none: not known. The first known state is no event.
    void Report(std::optional<ValveState> state);
    void SetFault(uint8_t bits);  // while there is a fault, nobody can move the valve
    void SetDefaultOpenDuration(uint32_t seconds);  // 0: none
    void SetRemaining(uint32_t seconds);            // as the device counts it; 0: without end
    void CloseAt(MonoTime end, uint32_t duration);  // ends an opening of `duration` seconds

    const dm::Info& Info() const override;
    Result<dm::Response> Invoke(const dm::Ctx&, uint32_t command, const tlv::Node& fields) override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) override;

private:
    // Effects that are decided under the mutex and carried out after its release.
    struct effects {
        Changes changed;
        std::vector<ValveState> states;
        std::optional<Seconds> open;
        bool close = false;
    };

    void open(Seconds duration, effects& out) REQUIRES(mutex);
    void close(effects& out) REQUIRES(mutex);
    void aim(ValveState at, effects& out) REQUIRES(mutex);
    void setState(std::optional<ValveState> next, effects& out) REQUIRES(mutex);
    void setTime(Seconds duration, Seconds left, effects& out) REQUIRES(mutex);
    Seconds left() const REQUIRES(mutex);
    void runOut();
    void apply(const effects& out);

    Clock& clock;

    Seconds openDuration GUARDED_BY(mutex);  // of this opening
    Seconds defaultDuration GUARDED_BY(mutex);
    Seconds remaining GUARDED_BY(mutex);  // unless the timer runs
    std::optional<ValveState> current GUARDED_BY(mutex);
    std::optional<ValveState> target GUARDED_BY(mutex);
    uint8_t fault GUARDED_BY(mutex) = 0;
    MonoTime deadline GUARDED_BY(mutex);
    StepTimer timer GUARDED_BY(mutex);  // closes the valve at the deadline
};

}  // namespace tarnwel::cluster
