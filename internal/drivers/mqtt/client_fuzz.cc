/*
 * Feeds arbitrary bytes to a client as the broker's side of one session and passes the messages on
 * to a device of each type. A run aborts if a message leaves a number outside its range or makes a
 * device publish. Messages get through only if the input begins with an accepting answer to the
 * connect packet, such as 20 02 00 00.
 */
#include <cstdlib>

#include "internal/drivers/mqtt/device.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/stream.h"

using namespace tarnwel;

namespace {

// One thing of each type.
struct things : mqtt::Publisher {
    things() {
        kit::MemoryIDs ids;
        for (const auto type : mqtt::Types) {
            // "+/#" matches topics of one level or more, so each message reaches each device.
            mqtt::Thing thing{.Name = "N", .Type = std::string(type), .Get = "+/#"};
            if (type == "lightbulb") thing.GetBrightness = "#";
            devices.push_back(mqtt::Device::New(clock, *this, thing, thing.Type, ids, {}).value());
        }
    }

    // No thing here has a set topic, so a message must not lead to a command.
    Result<void> Publish(std::string_view, std::string_view, bool) override { std::abort(); }

    // No message may put a number outside its characteristic's range.
    void Message(std::string_view topic, std::string_view payload) const {
        for (const auto& device : devices) {
            device->Message(topic, payload);
            for (const auto& one : device->Accessory()->Services.back()->Chars) {
                if (one->Max && !one->coerce(one->Value())) std::abort();
            }
        }
    }

    // Declared before the devices, so it outlives them; they are built with a reference to it.
    kit::FakeClock clock;
    std::vector<std::unique_ptr<mqtt::Device>> devices;
};

}  // namespace

// The input is everything that a broker sends in one session.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    // Built once, so the devices keep their values from one input to the next.
    static things home;
    mqtt::Client client({
        .Topics = {"+/#"},
        .Dial = [&](const Context&) -> Result<std::unique_ptr<Stream>> {
            return std::unique_ptr<Stream>(kit::MemoryStream::Of({octets, size}));
        },
        .OnMessage = [](auto topic, auto payload) { home.Message(topic, payload); },
        .OnRefused = [](const std::string&) {},
    });
    kit::FakeClock clock;
    Scope life(Context::Root(clock));
    // A session ends with an error, and cancelling then stops Run from dialing again. Nobody moves
    // this clock, so a pause before the next dial wouldn't end.
    client.Run(life, [&](const Result<void>& state) {
        if (!state) life.Cancel();
    });
    return 0;
}
