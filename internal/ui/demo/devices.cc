/*
 * Supplies the demo's made-up bridge with its drivers, the accounts, the devices found on the
 * network and a camera's settings. Everything is built from constants, and times count back from
 * the now passed in, so equal calls give equal results. The parts refer to each other by plain
 * text: an account names its driver's row, a found device may name a driver, and a camera's key is
 * part of its page's path. Whoever changes a name, key or count here has to change its
 * counterparts too, some of which are in the made-up log and the list of pages.
 */
#include "internal/ui/demo/made_up.h"

namespace tarnwel::ui::demo {
namespace {

using namespace std::chrono_literals;

// Part of the name of the Ring driver's row and of the Ring account. Both are built from it, so
// that the account's Health matches the row exactly.
constexpr auto ringAccount = "maple.example.com";

std::vector<health::Status> driverRows(WallTime now) {
    // Fills in what the first three rows share. They are up since 76 hours ago, which is 12
    // minutes after the start that offerHelper sets. The last row is written out without these
    // times and keeps the defaults.
    const auto polled = [&](std::string name, const char* kind, int devices, Duration ago) {
        return health::Status{.Name = std::move(name),
                              .Kind = kind,
                              .State = health::State::OK,
                              .Devices = devices,
                              .Since = now - 76h,
                              .LastOK = now - ago,
                              .Restart = true};
    };
    // The counts fit madeUpBridge: 3 devices by Rain Bird, 3 by Moen, and for Ring the 3 on its
    // child bridge, which make 5 with the 2 cameras.
    return {
        polled("Rain Bird Sprinkler", "rainbird", 3, 20s),
        polled("Moen Flo", "flo", 3, 45s),
        polled(std::string("Ring ") + ringAccount, "ring", 5, 10s),
        {.Name = "Door reminders", .Kind = "doorwatch", .State = health::State::OK, .Devices = 3},
    };
}

}  // namespace

// The status and the camera pages both use this, so they show the same cameras. Only the drivers'
// rows depend on now.
BridgeStatus madeUpBridge(WallTime now) {
    // These devices sit on a child bridge with a pairing of its own, so the main bridge's list
    // below leaves them out.
    const Child ring{.Name = "Ring Bridge",
                     .Paired = true,
                     .Devices = {{"", "Alarm", "Ring", "Alarm Base Station", true},
                                 {"", "Back Door", "Ring", "Contact Sensor", true},
                                 {"", "Hallway Motion", "Ring", "Motion Detector", true}}};
    return {
        .Port = 51826,
        .Paired = true,
        .Devices = {{"", "Sprinkler", "Rain Bird", "ESP-TM2", true},
                    {"", "Front Lawn", "Rain Bird", "Zone 1", true},
                    {"", "Back Garden", "Rain Bird", "Zone 2", true},
                    {"", "Water Shutoff", "Moen", "Flo Smart Water Shutoff", true},
                    {"", "Under the Sink", "Moen", "Flo Water Detector", true},
                    {"", "Laundry Floor", "Moen", "Flo Water Detector", true},
                    {"", "Garage Timer", "Tarnwel", "Door reminder", true},
                    {"", "Garage Left Open", "Tarnwel", "Door reminder", true},
                    {"", "Movie Night", "Tarnwel", "Virtual switch", true}},
        .Cameras = {{"0", "Front Door", true}, {"1", "Driveway", true}},
        .Children = {ring},
        .Drivers = driverRows(now),
    };
}

// Health holds names from driverRows, letter for letter. The number of devices in Detail is plain
// text and has to be kept equal to the row's count by hand. The Rain Bird account has the same
// address as a row in madeUpDiscovery, so the search finds the controller that is already
// connected.
std::vector<cards::Account> madeUpAccounts() {
    return {{.Kind = "Rain Bird",
             .Name = "Sprinkler",
             .Detail = "192.168.1.31",
             .Health = {"Rain Bird Sprinkler"},
             .Driver = "rainbird",
             .Removal = "rainbird"},
            {.Kind = "Moen Flo",
             .Name = "Maple Street",
             .Detail = "3 devices, valve close-only",
             .Health = {"Moen Flo"},
             .Driver = "flo",
             .Removal = "flo"},
            {.Kind = "Ring",
             .Name = ringAccount,
             .Detail = "5 devices",
             .Health = {std::string("Ring ") + ringAccount},
             .Driver = "ring",
             .Removal = "ring"}};
}

discover::Discovery madeUpDiscovery(WallTime now) {
    using enum discover::Status;
    // A table of plain strings keeps the rows short. A row that ends with its status has an empty
    // Driver.
    const struct {
        const char *Key, *Kind, *Name, *Brand, *Model, *Addr;
        discover::Status Status;
        const char* Driver = "";
    } rows[] = {
        {"hap:demo-1", "hap", "Tarnwel Bridge", "Tarnwel", "", "192.168.1.20", Bridged},
        {"hap:demo-2", "hap", "Smart Plug 3C1A", "Eve", "Energy", "192.168.1.44", PairDirectly},
        {"matter:demo-3", "matter", "Kitchen Lights", "Leviton", "", "192.168.1.52", InHome},
        {"hap:demo-4", "hap", "Living Room", "Apple", "HomePod mini", "192.168.1.60", InHome},
        {"mac:demo-5", "arp", "Rain Bird LNK", "Rain Bird", "", "192.168.1.31", Bridged,
         "rainbird"},
        {"mac:demo-6", "arp", "SimpliSafe Base Station", "SimpliSafe", "", "192.168.1.70",
         NeedsAccount, "simplisafe"},
        {"mac:demo-7", "arp", "Reolink camera", "Reolink", "", "192.168.1.81", NeedsAccount,
         "reolink"},
        {"ssdp:demo-8", "ssdp", "Living Room TV", "Samsung", "", "192.168.1.90", Unsupported},
        {"matter:demo-9", "matter", "Hallway Sensor", "Aqara", "", "192.168.1.95", OtherHome},
    };
    // The made-up log has a line from the same 47 minutes ago that speaks of 9 devices, 1 of them
    // to add straight to Home. That fits the 9 rows above, of which one is PairDirectly, so a new
    // row means a new text there.
    discover::Discovery found{.At = now - 47min};
    for (const auto& row : rows) {
        found.Devices.push_back({.Key = row.Key,
                                 .Kind = row.Kind,
                                 .Name = row.Name,
                                 .Brand = row.Brand,
                                 .Model = row.Model,
                                 .Addr = row.Addr,
                                 .Status = row.Status,
                                 .Driver = row.Driver});
    }
    return found;
}

// Each camera of the demo answers with this list. A Value is text even for a number, and for a
// choice it is the first part of one of its Choices: normal, not the Normal that goes with it.
std::vector<cards::CameraSetting> madeUpCamera() {
    using enum cards::Control;
    // Settings of the same group stand next to each other. A field that is left out keeps its
    // default, such as the Kind of the two lights and the Min of the brightness.
    return {
        {.Key = "turn",
         .Group = "Picture",
         .Label = "Picture turned",
         .Kind = Choice,
         .Choices = {{"normal", "Normal"}, {"upside-down", "Upside down"}},
         .Value = "normal"},
        {.Key = "bright",
         .Group = "Picture",
         .Label = "Brightness",
         .Kind = Number,
         .Max = 255,
         .Value = "128"},
        {.Key = "night",
         .Group = "Picture",
         .Label = "Night vision",
         .Kind = Choice,
         .Choices = {{"auto", "Automatic"}, {"on", "Always on"}, {"off", "Off"}},
         .Value = "auto"},
        {.Key = "led", .Group = "Lights", .Label = "Status light", .Value = "1"},
        {.Key = "spot", .Group = "Lights", .Label = "Spotlight on motion", .Value = "0"},
        {.Key = "pir",
         .Group = "Motion",
         .Label = "Motion sensitivity",
         .Help = "Higher catches more, and wakes a battery camera more often.",
         .Kind = Number,
         .Min = 1,
         .Max = 100,
         .Value = "60"},
        {.Key = "clock",
         .Group = "Clock",
         .Label = "Set the camera's clock from the helper's",
         .Kind = Action,
         .Value = "0"},
    };
}

}  // namespace tarnwel::ui::demo
