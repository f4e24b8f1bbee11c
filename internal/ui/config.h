#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/log.h"
#include "internal/cards/device.h"
#include "internal/cards/integration.h"
#include "internal/discover/entry.h"
#include "internal/helper/state.h"
#include "internal/home/codes.h"
#include "internal/ui/logs.h"
#include "internal/ui/settings.h"
#include "internal/ui/status.h"
#include "internal/ui/store.h"
#include "platform/zone/zone.h"

namespace tarnwel::snapshot {
struct Snapshot;
}

namespace tarnwel::ui {

// Everything that the web page knows about the rest of the program.
//
// The page calls the functions on many threads at once. Whatever they and the references use must
// outlive the page's server. Any function but Status may be missing; the page then leaves out what
// needs it.
struct Config {
    tarnwel::Clock& Clock;
    ui::Store& Store;
    ui::Logs& Logs;
    tarnwel::Logf Logf = [](const std::string&) {};

    std::string Name;
    std::string Version;
    std::string Site;  // the product's page on its maker's site; may be empty
    std::string Dir;   // the state directory
    // Fails if a start with the files of this snapshot would.
    std::function<Result<void>(const snapshot::Snapshot& uploaded)> CheckSnapshot;
    std::string BridgeDir;
    std::string Command = "tarnwel-server";  // what a person types to run the program,
    std::string DirArg;                      // and " -dir …" where it is needed
    Values Running;                          // the settings in force
    std::set<std::string> Locked;            // the options given on the command line
    zone::Zone Zone;                         // times are shown in this zone
    Moment Started = Clock.Now();
    bool Demo = false;  // the graphs are made up: no samples are taken, and no file is kept

    std::function<ui::Status()> Status;
    std::function<Result<void>()> Restart;  // never waits

    // The helper.
    std::function<helper::Snapshot()> Helper;
    std::function<std::optional<int>(std::string_view token)> CallHook;  // gives the hook's number
    std::function<Result<void>(int timer)> Cancel;
    std::function<Result<SetupCode>()> MatterCode;
    home::Codes* PairCodes = nullptr;  // for pairing the companion app

    // The HomeKit bridge, while it runs.
    std::function<Result<SetupCode>()> BridgeCode;
    std::function<std::vector<CameraCode>()> CameraCodes;
    std::function<Result<void>(const std::string& driver)> RestartDriver;
    std::vector<cards::Camera> Cameras;  // those with pages of their own

    // What the drivers offer.
    std::vector<cards::ConfigFile> Files;
    std::vector<cards::Integration> Integrations;
    // The child bridge that gets a driver's devices at the next start; "" is the main bridge.
    std::function<std::string(std::string_view driver)> ChildOf;
    std::function<std::vector<cards::Account>()> Accounts;
    // Describes the saved devices: the text changes when a restart would change the devices in
    // Home.
    std::function<Result<std::string>()> SavedDevices;
    std::optional<cards::DeviceSettings> Devices;
    // The path of the page with the settings of such devices, or "".
    std::function<std::string(const std::string& maker, const std::string& model)> SettingsPage;

    // The search for devices on the network.
    std::function<discover::Discovery()> Discovered;
    std::function<void()> Scan;

    // Updates.
    std::function<UpdateInfo()> Update;
    std::function<UpdateInfo(const Context&)> CheckUpdate;  // asks the release site now
    std::function<Result<void>()> StartUpdate;

    WallTime Now() const { return Clock.Now().Wall; }
};

}  // namespace tarnwel::ui
