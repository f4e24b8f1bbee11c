#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "matter/cluster/on_off.h"
#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

// The brightness of a light, or a number shown as one: 1 to 254, with timed moves. It follows the
// switch of the same endpoint, and moves it.
class LevelControl final : public Reporting {
public:
    // `onOff` may be null; `clock` must outlive the cluster.
    static std::shared_ptr<LevelControl> New(std::shared_ptr<OnOff> onOff, uint8_t level,
                                             Clock& clock);

    // Called with the level when it differs from the last call's: after a move, and once a second
    // during a long one. No lock is held, and it may run on the clock's thread. Set it before the
    // cluster is in use.
    std::function<void(uint8_t level)> OnChange;
    // The same for a move that ends at the level of the last call: the device may have another one.
    std::function<void(uint8_t level)> OnRepeat;

    // Called when a timed move begins. It ends `to` this level, or off at 0.
    std::function<void(uint8_t to, Duration time)> OnMove;

    uint8_t Level() const;
    bool Moving() const;
    bool EndedOff() const;  // the latest command's move has ended and turned the switch off
    // Goes on with a move that began earlier and ends at `end`.
    void Resume(uint8_t to, MonoTime end);
    // For a level that the device reports itself.
    void Set(uint8_t level);

    const dm::Info& Info() const override;
    Result<dm::Response> Invoke(const dm::Ctx&, uint32_t command, const tlv::Node& fields) override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) override;

private:
    // A timed move.
    struct transition {
        bool withOnOff = false;
        uint8_t from = 0;
        uint8_t to = 0;
        MonoTime start;
        Duration total{};
        Duration tick{};
        MonoTime lastReport;
    };

    // Effects that are decided under the mutex and carried out after its release.
    struct effects {
        Changes changed;
        std::optional<uint8_t> owner;  // the level for OnChange
        std::optional<uint8_t> repeated;
        std::optional<bool> turn;  // the new state of the endpoint's switch
        std::optional<transition> began;
    };

    struct request {
        uint32_t command = 0;  // without its "with on/off" bit
        bool withOnOff = false;
        uint8_t level = 0;  // or the size of a step
        bool down = false;
        std::optional<uint16_t> time;  // tenths of a second, or levels a second
        uint8_t optionsMask = 0;
        uint8_t optionsOverride = 0;
    };

    LevelControl(std::shared_ptr<OnOff> onOff, uint8_t level, Clock& clock);
    static Result<request> parse(uint32_t command, const tlv::Node& fields);
    void carryOut(const request& wanted, effects& out) REQUIRES(mutex);
    void goTo(uint8_t target, Duration time, bool withOnOff, effects& out) REQUIRES(mutex);
    void move(uint8_t target, Duration time, bool withOnOff, effects& out) REQUIRES(mutex);
    void step();
    void stop(effects& out) REQUIRES(mutex);
    void setLevel(uint8_t next, effects& out) REQUIRES(mutex);
    void arrive(effects& out) REQUIRES(mutex);
    void tellOwner(effects& out) REQUIRES(mutex);
    void setRemaining(uint16_t tenths, bool longMove, effects& out) REQUIRES(mutex);
    void onOffChanged(bool on);
    void apply(const effects& out);

    const std::shared_ptr<OnOff> onOff;
    Clock& clock;

    uint8_t level GUARDED_BY(mutex);
    uint8_t sent GUARDED_BY(mutex);  // the level that the owner knows
    uint8_t options GUARDED_BY(mutex) = 0;
    std::optional<uint8_t> onLevel GUARDED_BY(mutex);
    std::optional<uint8_t> startUp GUARDED_BY(mutex);
    uint16_t remaining GUARDED_BY(mutex) = 0;  // tenths of a second
    uint16_t reported GUARDED_BY(mutex) = 0;   // the remaining time that subscribers know
    std::optional<transition> moving GUARDED_BY(mutex);
    bool endedOff GUARDED_BY(mutex) = false;
    StepTimer timer GUARDED_BY(mutex);
};

}  // namespace tarnwel::cluster
