#include <cstdio>

#include "base/wait.h"
#include "matter/mdns/responder.h"
#include "platform/process/self.h"

using namespace tarnwel;

// mdns-responder INTERFACE: advertises a node that can be commissioned and a lamp, until it is
// stopped.
int main(int count, char** arguments) {
    if (count != 2) return 2;
    SystemClock clock;
    Signal stop;
    const process::StopSignals signals([&] { stop.Set(); });

    mdns::ResponderConfig config;
    config.Node.Instance = "00112233445566FF";
    config.Node.Host = "027700000001";
    config.Node.Discriminator = 3840;
    config.Node.CommissioningMode = 1;
    config.Node.VendorID = 0xfff1;
    config.Node.ProductID = 0x8000;
    config.Node.DeviceType = 14;
    config.Interface = arguments[1];
    config.Logf = config.Trace = [](const std::string& line) { std::puts(line.c_str()); };
    const auto responder = mdns::Responder::New(clock, std::move(config));
    if (!responder ||
        !(*responder)->SetServices({{"Lamp", {"_hap", "_tcp", "local"}, 80, {"sf=1"}}})) {
        return 1;
    }
    if (const auto started = (*responder)->Start(); !started) {
        std::puts(started.error().Text().c_str());
        return 1;
    }
    return stop.Wait(Context::Root(clock)) ? 0 : 1;
}
