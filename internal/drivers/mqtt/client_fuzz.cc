#include <cstdlib>

#include "internal/drivers/mqtt/device.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/stream.h"

using namespace tarnwel;

// All that a broker says in one session, to a thing of every type.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    std::vector<std::unique_ptr<mqtt::HomeDevice>> devices;
    mqtt::Client client({
        .Topics = {"+/#"},
        .Dial = [&](const Context&) -> Result<std::unique_ptr<Stream>> {
            return std::unique_ptr<Stream>(kit::MemoryStream::Of({octets, size}));
        },
        .OnMessage =
            [&](std::string_view topic, std::string_view payload) {
                for (const auto& device : devices) device->Message(topic, payload);
            },
        .OnRefused = [](const std::string&) {},
    });
    kit::MemoryIDs ids;
    for (const auto type : mqtt::Types) {
        mqtt::Thing thing{.Name = "N", .Type = std::string(type), .Get = "+/#"};
        if (type == "lightbulb") thing.GetBrightness = "#";
        devices.push_back(mqtt::HomeDevice::New(client, thing, thing.Type, ids, {}).value());
    }

    kit::FakeClock clock;
    Scope life(Context::Root(clock));
    client.Run(life, [&](const Result<void>& state) {
        if (!state) life.Cancel();
    });

    // No number has left its characteristic's range.
    for (const auto& device : devices) {
        for (const auto& one : device->Accessory()->Services.back()->Chars) {
            if (one->Max && !one->coerce(one->Value())) std::abort();
        }
    }
    return 0;
}
