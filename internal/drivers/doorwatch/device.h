#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/log.h"
#include "homekit/hap/builder.h"

namespace tarnwel::doorwatch {

// The same for all its accessories.
inline constexpr const char* Manufacturer = "Tarnwel";
inline constexpr const char* Model = "Door Reminder";

struct Config {
    std::string DelayText;           // as written: "30m"
    Duration Delay{};                // how long a door may stay open; at least a minute
    std::vector<std::string> Doors;  // at least one, all different
};

// Home automations use these accessories to remind people that a door was left open:
//
//     Garage Timer         The switch follows the door. The sensor opens when the switch has been
//                          on for the delay.
//     Garage Left Open     The switch can only be turned on after that. The sensor follows the
//                          switch and notifies people.
//     Door Reminder Ready  The sensor opens a minute after the start. No state is saved, so this is
//                          when to start the timers of doors that are already open.
class Reminders {
public:
    // `clock` must outlive the reminders.
    static Result<std::unique_ptr<Reminders>> New(Clock& clock, const Config& config,
                                                  hap::IDSource& ids, const Logf& logf);
    ~Reminders();

    // First Ready, then Timer and Left Open of each door.
    const std::vector<hap::AccessoryPtr>& Accessories() const { return accessories; }

private:
    struct door;

    explicit Reminders(Clock& clock);

    std::vector<hap::AccessoryPtr> accessories;
    std::vector<std::unique_ptr<door>> doors;
    const hap::CharacteristicPtr ready;
    Timer readyTimer;
};

}  // namespace tarnwel::doorwatch
