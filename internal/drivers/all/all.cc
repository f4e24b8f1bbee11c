#include "internal/drivers/all/all.h"

#include "internal/drivers/broadlink/driver.h"
#include "internal/drivers/denon/driver.h"
#include "internal/drivers/doorwatch/driver.h"
#include "internal/drivers/enphase/driver.h"
#include "internal/drivers/flo/driver.h"
#include "internal/drivers/harmony/driver.h"
#include "internal/drivers/hue/file.h"
#include "internal/drivers/lgwebos/driver.h"
#include "internal/drivers/mqtt/driver.h"
#include "internal/drivers/rainbird/driver.h"
#include "internal/drivers/ratgdo/driver.h"
#include "internal/drivers/reolink/driver.h"
#include "internal/drivers/ring/driver.h"
#include "internal/drivers/samsungtv/driver.h"
#include "internal/drivers/simplisafe/driver.h"
#include "internal/drivers/sonos/driver.h"
#include "internal/drivers/unifiprotect/driver.h"
#include "internal/drivers/virtualdev/driver.h"
#include "internal/drivers/xbox/driver.h"

namespace tarnwel::all {
namespace {

// Add a new driver here, and remove its name from the absent drivers if it is there.
std::vector<driver::Driver> present() {
    // clang-format off
    return {
        broadlink::Driver(),
        denon::Driver(),
        doorwatch::Driver(),
        enphase::Driver(),
        flo::Driver(),
        harmony::Driver(),
        lgwebos::Driver(),
        mqtt::Driver(),
        rainbird::Driver(),
        ratgdo::Driver(),
        reolink::Driver(),
        ring::Driver(),
        samsungtv::Driver(),
        simplisafe::Driver(),
        sonos::Driver(),
        unifiprotect::Driver(),
        virtualdev::Driver(),
        xbox::Driver(),
    };
    // clang-format on
}

std::vector<driver::Driver> absent() {
    return {
        {.Name = "dyson", .Brand = "Dyson", .MACs = {"44:6f:f8", "c0:af:f2", "c8:ff:77"}},
        {.Name = "govee", .Brand = "Govee"},
        {.Name = "hatch", .Brand = "Hatch"},
        {.Name = "hue", .Brand = "Philips Hue", .Files = [] { return std::vector{hue::File()}; }},
        {.Name = "kasa", .Brand = "TP-Link Kasa"},
        {.Name = "kumo", .Brand = "Mitsubishi Kumo Cloud"},
        {.Name = "meross", .Brand = "Meross", .MACs = {"48:e1:e9", "c4:e7:ae"}},
        {.Name = "midea",
         .Brand = "Midea",
         .MACs = {"04:d6:f4", "10:2c:8d", "18:41:c3", "24:27:30", "24:59:e5", "30:52:23",
                  "30:b2:37", "34:5b:bb", "38:2f:b0", "3c:20:93", "44:35:d3", "50:2d:bb",
                  "54:92:6a", "54:b8:74", "60:7a:d8", "70:86:ce", "80:3e:4f", "80:76:c2",
                  "84:7c:9b", "88:f2:bd", "8c:3f:44", "9c:c1:2d", "a0:68:1c", "a0:99:21",
                  "a4:2a:26", "a8:40:7d", "ac:72:dd", "ac:93:c4", "b0:78:39", "b0:96:ea",
                  "b8:0b:da", "b8:8c:29", "bc:04:35", "bc:89:f8", "c0:84:ff", "c0:88:40",
                  "c4:39:60", "d4:50:ee", "d4:84:57", "d8:34:1c", "d8:d2:61", "e8:22:81",
                  "e8:f0:94", "f0:c9:d1", "f8:2a:53", "f8:d5:54", "fc:df:00"}},
        {.Name = "nest", .Brand = "Google Nest"},
        {.Name = "roborock",
         .Brand = "Roborock",
         .MACs = {"24:9e:7d", "b0:4a:39"},
         .Services = {"_miio._udp"}},
        {.Name = "shelly", .Brand = "Shelly", .Services = {"_shelly._tcp"}},
        {.Name = "vesync", .Brand = "VeSync"},
    };
}

driver::Orders orders() {
    return {
        .Start = {"rainbird", "vesync", "flo", "simplisafe", "virtual", "hue", "doorwatch", "ring",
                  "reolink"},
        .Cameras = {"ring", "simplisafe", "reolink"},
        .Cards = {"reolink", "virtual", "remove", "flo", "ring", "simplisafe", "vesync",
                  "rainbird"},
        .Removal = {"virtual", "reolink", "ring", "simplisafe", "flo", "vesync", "rainbird"},
        .Accounts = {"rainbird", "flo", "vesync", "ring", "reolink"},
        .Files = {"hue", "doorwatch", "bridge", "rainbird"},
        .Names = {"rainbird", "vesync", "flo", "ring", "hue", "doorwatch", "virtual", "simplisafe"},
        .Keys = {"virtual", "rainbird", "vesync", "ring", "flo", "reolink", "simplisafe"},
    };
}

}  // namespace

driver::Table Drivers() {
    return {
        .Drivers = present(),
        .Absent = absent(),
        .Orders = orders(),
        .OtherBrands = {{"00:07:a6", "Leviton"}},
    };
}

}  // namespace tarnwel::all
