#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>

#include "base/log.h"
#include "base/wait.h"
#include "homekit/adaptive/schedule.h"
#include "homekit/hap/accessory.h"

namespace tarnwel::adaptive {

// Gives a colour bulb adaptive lighting: receives Home's schedule and moves the bulb's colour
// temperature along it.
//
// The accessory adds Supported, Control and Count to the bulb's service and sets the callbacks
// before publication. Any thread may call it; callbacks run with no lock held.
class Controller {
public:
    // `clock` must outlive the controller.
    static std::shared_ptr<Controller> New(hap::CharacteristicPtr brightness,
                                           hap::CharacteristicPtr colorTemperature, Clock& clock);

    const hap::CharacteristicPtr Brightness;
    const hap::CharacteristicPtr ColorTemperature;
    const hap::CharacteristicPtr Supported;
    const hap::CharacteristicPtr Control;
    const hap::CharacteristicPtr Count;

    std::function<void(int mireds)> Apply;  // called with every value of the schedule
    // Called with the schedule in a form for Restore, or with nothing when there is none any more.
    std::function<void(const std::optional<std::string>& kept)> Saved;
    tarnwel::Logf Logf = [](const std::string&) {};

    bool Active();
    // Switches adaptive lighting off, for example when a person chooses a colour. Waits for an
    // Apply in progress, unless Apply itself calls it. After that the schedule changes nothing.
    void Disable();
    // Continues a schedule that was kept over a restart.
    Result<void> Restore(std::string_view kept);
    // Moves the light until the context ends.
    void Run(const Context& context);

private:
    struct step {
        int mireds;
        bool send;  // also as an event
        Duration wait;
    };

    Controller(hap::CharacteristicPtr brightness, hap::CharacteristicPtr colorTemperature,
               Clock& clock);
    Bytes status();
    Result<hap::Value> write(const hap::Value& written);
    void start(Schedule schedule, Duration elapsed, bool save);
    std::optional<step> next();
    void take(const step& now);
    void followWallClock();
    void reportOff();
    void report(bool save);
    std::optional<std::string> kept() const REQUIRES(mutex);

    Clock& clock;
    Signal wake;

    Mutex mutex;
    std::optional<Schedule> schedule GUARDED_BY(mutex);
    MonoTime began GUARDED_BY(mutex);                    // when the schedule arrived
    WallTime received GUARDED_BY(mutex);                 // the same, for a restart
    std::optional<MonoTime> notified GUARDED_BY(mutex);  // since the schedule began
    int last GUARDED_BY(mutex) = 0;                      // the value that was sent last
    std::thread::id stepping GUARDED_BY(mutex);          // the thread that is taking a step now
    Condition stepTaken;

    // The change that Count and Saved haven't got yet, and whether a thread is reporting.
    bool unreported GUARDED_BY(mutex) = false;
    bool unsaved GUARDED_BY(mutex) = false;
    bool reporting GUARDED_BY(mutex) = false;
};

}  // namespace tarnwel::adaptive
