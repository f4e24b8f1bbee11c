// A HomeKit camera for trials: camera-player FOLDER h264|h265. It plays the footage in the folder,
// keeps its state there, and serves on port 51826 with the setup code 031-45-154. With H.265 it is
// a secure-video camera. It takes commands until "quit"; tests/trial/camera.mjs lists them.

#include <unistd.h>

#include <cstdio>
#include <iostream>

#include "homekit/hap/builder.h"
#include "internal/bridge/bridge.h"
#include "internal/hapcam/recorder.h"
#include "platform/process/self.h"
#include "tests/camera/player.h"

namespace tarnwel::player {
namespace {

constexpr uint16_t port = 51826;

void obey(Player& player, hapcam::Recorder& recorder, hap::Characteristic& detected) {
    std::string name;
    // Reads pairs such as "motion 1". "quit" is checked before the value is read, so it needs
    // none. The end of input, or a value that isn't a number, ends the loop too.
    for (int64_t value = 0; std::cin >> name && name != "quit" && std::cin >> value;) {
        if (name == "mark") {
            Print({{"mark", std::to_string(value)}});
        } else if (name == "motion") {
            detected.SetValue(value != 0);
            // The sensor's characteristic and the recorder are separate, so both must be told.
            recorder.Motion(value != 0);
        } else if (const auto set = player.Set(name, value); !set) {
            Print({{"error", set.error().Text()}});
        }
    }
}

Result<void> run(const std::string& folder, bool secure) {
    SystemClock clock;
    Logger logger(clock, {ToDescriptor(STDERR_FILENO)});
    TRY(auto footage, Footage::Load(folder, secure));
    Player player(std::move(footage));
    // Declared before `home` and so destroyed after it, because the server's Snapshot function
    // refers to the camera.
    std::unique_ptr<hapcam::Camera> camera;
    std::unique_ptr<hapcam::Recorder> recorder;
    TRY(const auto home, bridge::Bridge::Open(folder + "/state", "Porch", clock));

    hap::Builder builder(*home, "trial:porch", {.Name = "Porch", .Manufacturer = "Trial"});
    // Lets the camera code put its services into the builder, which takes the two arguments in the
    // other order.
    const hapcam::Place place = [&](const auto& service, const auto& part) {
        builder.Add(part, service);
    };
    camera = secure ? hapcam::NewSecure(clock, player, "Porch", place, logger.Print(), {"porch"})
                    : hapcam::New(clock, player, "Porch", place, logger.Print());
    // Kept here so that obey can change the value after the builder has taken it.
    const auto detected = hap::MotionDetected();
    recorder = camera->EnableRecording(
        place, builder.Add("motion", hap::service::MotionSensor, {detected, hap::StatusActive()}));
    // Comes after the camera, the recording and the motion sensor have been added, so that the
    // accessory has them all.
    TRY(auto services, builder.BuildServices());

    home->Server->Code = "031-45-154";
    home->Server->Logf = logger.Print();
    home->Server->Trace = logger.Print();
    home->Server->Snapshot = [&](uint64_t, int, int) {
        return camera->Snapshot(Context::Root(clock));
    };
    TRY(home->PrepareAccessory("trial:porch", std::move(services)));
    TRY(home->PublishAccessory());
    // Opened before the thread starts, so a port in use ends run with an error, and "listening" is
    // printed only once clients can connect.
    TRY(auto listener, net::TcpListener::Listen({net::Address::Any6(), port}));
    const Thread serving("serve", [&] { (void)home->Server->Serve(std::move(listener)); });
    Print({{"listening", int64_t{port}}});

    // Blocks the main thread until the commands end.
    obey(player, *recorder, *detected);
    home->Server->Close();
    camera->Close();
    recorder->Close();
    return {};
}

}  // namespace
}  // namespace tarnwel::player

int main(int count, char** arguments) {
    if (count != 3) {
        std::fputs("camera-player FOLDER h264|h265\n", stderr);
        return 2;
    }
    tarnwel::process::IgnoreBrokenPipes();
    // Anything other than "h265" plays as H.264.
    const auto ran = tarnwel::player::run(arguments[1], arguments[2] == std::string_view("h265"));
    if (!ran) std::fprintf(stderr, "%s\n", ran.error().Text().c_str());
    return ran ? 0 : 1;
}
