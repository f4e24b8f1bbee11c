#include "internal/drivers/ring/cloud/records.h"

using namespace tarnwel;

// The input serves as a device listing and as an exported token.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const auto text = AsText(ByteView(octets, size));
    ring::Devices devices;
    (void)json::DecodeInto(text, devices);
    for (const auto& camera : devices.Cameras()) {
        const int level = camera.BatteryLevel().value_or(0);
        if (level < 0 || level > 100) __builtin_trap();
        if (camera.HealthOf().Summary().find('\n') != std::string::npos) __builtin_trap();
    }
    (void)ring::ParseRefreshToken(text);
    return 0;
}
