#pragma once

#include <memory>
#include <vector>

#include "base/clock.h"
#include "base/log.h"
#include "homekit/hap/builder.h"
#include "internal/drivers/doorwatch/config.h"

namespace tarnwel::doorwatch {

// Of all its accessories.
inline constexpr const char* Manufacturer = "Tarnwel";
inline constexpr const char* Model = "Door Reminder";

// The parts out of which automations in the home make a reminder that a door was left open:
//
//     Garage Timer         Its switch follows the door. Its sensor opens when that has been on for the
//                          delay.
//     Garage Left Open     Its switch can only be turned on after that. Its sensor follows the switch,
//                          and is what notifies people.
//     Door Reminder Ready  Its sensor opens a minute after the start. Nothing is saved, so this is when
//                          to tell the timers of doors that are open already.
class Reminders {
public:
    // `clock` must outlive the reminders.
    static Result<std::unique_ptr<Reminders>> New(Clock& clock, const Config& config,
                                                  hap::IDSource& ids, const Logf& logf);
    ~Reminders();

    // Ready first, then Timer and Left Open of each door.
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
