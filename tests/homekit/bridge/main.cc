// A HomeKit bridge for trials, with a switch, a dimmer and a sensor: homekit-bridge FOLDER. It
// keeps its state there and serves on port 51826 with the setup code 031-45-154.

#include <unistd.h>

#include <cstdio>

#include "base/thread.h"
#include "base/wait.h"
#include "homekit/hap/builder.h"
#include "internal/bridge/bridge.h"
#include "platform/mdns/responder.h"
#include "platform/net/interfaces.h"
#include "platform/process/self.h"

using namespace tarnwel;

namespace {

// Used for both listening and the announcement, so the two agree.
constexpr uint16_t port = 51826;

Result<std::vector<hap::AccessoryPtr>> accessories(bridge::IDs& ids) {
    // The key identifies the device to the builder and also serves as its serial number.
    const struct {
        const char* key;
        const char* name;
        hap::TypeCode type;
        std::vector<hap::CharacteristicPtr> characteristics;
    } devices[] = {
        {"trial:switch", "Switch", hap::service::Switch, {hap::On()}},
        {"trial:lamp", "Lamp", hap::service::Lightbulb, {hap::On(), hap::Brightness()}},
        {"trial:sensor", "Sensor", hap::service::TemperatureSensor, {hap::CurrentTemperature()}},
    };
    std::vector<hap::AccessoryPtr> all;
    for (const auto& device : devices) {
        hap::Builder builder(
            ids, device.key,
            {.Name = device.name, .Manufacturer = "Trial", .Model = "Trial", .Serial = device.key});
        builder.Add("main", device.type, device.characteristics);
        TRY(all.emplace_back(), builder.Build());
    }
    return all;
}

Result<void> run(const std::string& folder) {
    SystemClock clock;
    Logger logger(clock, {ToDescriptor(STDOUT_FILENO)});
    TRY(const auto responder,
        mdns::Responder::New(
            clock, {.Host = net::HostName(), .Interface = "eth0", .Logf = logger.Print()}));
    // Opened before the bridge is announced, so a port in use ends run before anyone is told of
    // it.
    TRY(auto listener, net::TcpListener::Listen({net::Address::Any6(), port}));

    TRY(const auto home, bridge::Bridge::Open(folder, "Trial", clock));
    home->Server->Code = "031-45-154";
    home->Server->Logf = logger.Print();
    home->Server->Trace = logger.Print();
    TRY(const auto devices, accessories(*home));
    TRY(home->Publish("1.0.359", devices));

    // Builds the announcement afresh from the server's present state at each call. A failure is
    // logged and the bridge goes on.
    const auto advertise = [&] {
        if (auto set = responder->Set("", {home->Service(port)}); !set) {
            logger.Log(set.error().Text());
        }
    };
    // The hook covers later changes; the call after it makes the first announcement, before the
    // responder starts.
    home->Server->Changed = advertise;
    advertise();
    TRY(responder->Start());

    Signal stop;
    // Set up before the thread starts, and kept until run returns. It refers to `stop`, which is
    // declared first and so outlives it.
    const process::StopSignals signals([&] { stop.Set(); });
    // A failure is logged here, but run still waits for a stop signal. The thread is declared
    // last, so it is destroyed before the server and the logger that it uses.
    Thread serving("serve", [&] {
        if (auto served = home->Server->Serve(std::move(listener)); !served) {
            logger.Log(served.error().Text());
        }
    });
    logger.Log("serving");
    // Blocks the main thread until a signal comes.
    TRY(stop.Wait(Context::Root(clock)));
    home->Server->Close();
    return {};
}

}  // namespace

int main(int count, char** arguments) {
    // Wrong usage exits with 2, a failed run with 1.
    if (count != 2) {
        std::fputs("homekit-bridge FOLDER\n", stderr);
        return 2;
    }
    process::IgnoreBrokenPipes();
    const auto ran = run(arguments[1]);
    if (!ran) std::fprintf(stderr, "%s\n", ran.error().Text().c_str());
    return ran ? 0 : 1;
}
