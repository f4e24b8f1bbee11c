#include "internal/drivers/doorwatch/driver.h"

#include "base/text.h"
#include "internal/drivers/doorwatch/device.h"
#include "platform/files/files.h"

namespace tarnwel::doorwatch {
namespace {

Result<driver::Running> start(const driver::Env& env) {
    const auto loaded = Load(files::Join(env.Dir, FileName));
    if (!loaded) return Error(loaded.error().Text(), driver::ErrUnreadable);
    const auto& config = *loaded;
    driver::Running running;
    if (!config) return running;

    TRY(auto reminders, Reminders::New(env.Ctx.Time(), *config, env.IDs, env.Logf));
    running.Accessories = running.Devices.Keep(std::move(reminders)).Accessories();
    env.Health.Add("doorwatch", "Door reminders", running.Accessories).Ready();
    env.Logf("doorwatch: {} doors, reminders after {}", config->Doors.size(), config->DelayText);
    return running;
}

std::string_view fileOf(std::string_view maker, std::string_view model) {
    return maker == Manufacturer && model == Model ? FileName : "";
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "doorwatch",
        .Brand = "Tarnwel",
        .Start = start,
        .Files = [] { return std::vector{File()}; },
        .FileOf = fileOf,
    };
}

}  // namespace tarnwel::doorwatch
