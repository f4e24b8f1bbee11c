#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>

#include "matter/cluster/color.h"
#include "matter/cluster/on_off.h"
#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

// The colour of a light, or its colour temperature alone, with timed changes of each part.
class ColorControl final : public Reporting {
public:
    // `onOff` may be null. The mireds are the light's limits. `clock` must outlive the cluster.
    ColorControl(std::shared_ptr<OnOff> onOff, bool colored, uint16_t minMireds, uint16_t maxMireds,
                 const cluster::Color& initial, Clock& clock);

    // Called with the colour that a command has reached, even if it was that before, and once a
    // second during a long change. No lock is held, and it may run on the clock's thread. Set it
    // before the cluster is in use.
    std::function<void(const cluster::Color& color)> OnChange;

    cluster::Color Color() const;
    bool Moving() const;
    // For a colour that the device reports itself. Ends all timed changes.
    void Set(const cluster::Color& color);

    const dm::Info& Info() const override;
    Result<dm::Response> Invoke(const dm::Ctx&, uint32_t command, const tlv::Node& fields) override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) override;

private:
    enum axis : uint8_t { hue, sat, x, y, mireds };

    // Effects that are decided under the mutex and carried out after its release.
    struct report {
        Changes changed;
        std::optional<cluster::Color> owner;
    };
    struct command;

    static Result<command> parse(uint32_t id, const tlv::Node& fields);
    void run(const command& wanted, report& out) REQUIRES(mutex);
    void runHue(const command& wanted, MonoTime at) REQUIRES(mutex);
    void runSat(const command& wanted, MonoTime at) REQUIRES(mutex);
    void runXY(const command& wanted, MonoTime at) REQUIRES(mutex);
    void runTemperature(const command& wanted, MonoTime at) REQUIRES(mutex);

    cluster::Color normal(cluster::Color color) const;
    cluster::Color onlyTemperature(const cluster::Color& color) const;
    void setColor(const cluster::Color& next) REQUIRES(mutex);
    void setAxis(axis which, int64_t value) REQUIRES(mutex);
    int64_t valueOf(axis which) const REQUIRES(mutex);
    void switchMode(ColorMode mode) REQUIRES(mutex);
    void stopAll() REQUIRES(mutex);
    void go(axis which, int64_t delta, Duration time, MonoTime at) REQUIRES(mutex);
    void goAtRate(axis which, int64_t target, int64_t rate, MonoTime at) REQUIRES(mutex);
    void tick(MonoTime at, bool forced, report& out) REQUIRES(mutex);
    void setRemaining(uint16_t next, bool forced, report& out) REQUIRES(mutex);
    void flush(MonoTime at, report& out) REQUIRES(mutex);
    void step();
    void apply(const report& out);

    const std::shared_ptr<OnOff> onOff;  // its mutex is taken after this cluster's
    const bool colored;
    const uint16_t lo;
    const uint16_t hi;
    const dm::Info info;
    Clock& clock;

    cluster::Color now GUARDED_BY(mutex);
    cluster::Color sent GUARDED_BY(mutex);  // the colour that the owner knows
    uint8_t options GUARDED_BY(mutex) = 0;
    std::optional<uint16_t> startUp GUARDED_BY(mutex);
    uint16_t remaining GUARDED_BY(mutex) = 0;  // tenths of a second; 0xFFFF: without end
    std::array<colorAxis, 5> axes GUARDED_BY(mutex);
    Changes pending GUARDED_BY(mutex);  // since the last report
    MonoTime lastReport GUARDED_BY(mutex);
    StepTimer timer GUARDED_BY(mutex);
};

std::shared_ptr<ColorControl> NewColorControl(std::shared_ptr<OnOff> onOff, bool colored,
                                              uint16_t minMireds, uint16_t maxMireds,
                                              const Color& initial, Clock& clock);

}  // namespace tarnwel::cluster
