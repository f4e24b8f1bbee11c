/*
 * Checks that HomeChoices keeps what Home writes to a camera across restarts, drops it on Forget
 * and saves it after a failed try. Each test builds a `camera` over a temporary folder, writes as
 * a controller, lets it go out of scope and builds another over the same folder. `heard` collects
 * the calls of OnWrite, `log` what HomeChoices prints.
 */
#include "internal/driver/kit/camera.h"

#include <gtest/gtest.h>

#include "homekit/hap/builder.h"
#include "platform/files/files.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"

namespace tarnwel::driver {
namespace {

// One start of the program.
struct camera {
    explicit camera(const std::string& folder) {
        home.Services = {
            hap::NewService(hap::service::CameraOperatingMode, {on, hap::RecordingAudioActive()}),
            hap::NewService(hap::service::CameraRecordingManagement, {recording, light}),
        };
        home.Number();
        // Set before Open, because Open passes a restored value to it: a saved 0 prints "off"
        // though nobody writes after the restart.
        on->OnWrite = [this](const hap::Value& value) -> Result<void> {
            heard.Print()(value.WholeOr() == 0 ? "off" : "on");
            return {};
        };
        choices = *HomeChoices::Open(folder, home.Services, clock, log.Print());
    }

    kit::FakeClock clock;
    kit::Log log, heard;
    const hap::CharacteristicPtr on = hap::HomeKitCameraActive();
    const hap::CharacteristicPtr recording = hap::SelectedRecording();
    const hap::CharacteristicPtr light = hap::On();
    hap::Accessory home;
    // Last, so that it is destroyed first, while the services, clock and log it was opened with
    // still exist.
    std::unique_ptr<HomeChoices> choices;
};

TEST(HomeChoices, LastOverRestarts) {
    const kit::TemporaryFolder folder;
    std::string before;
    {
        camera first(folder.Path());
        EXPECT_EQ(first.heard.Text(), "");
        for (const auto& [one, value] : {std::pair(first.on, hap::Value(0)),
                                         {first.recording, "AQIDBA=="},
                                         {first.light, true}}) {
            ASSERT_TRUE(hap::WriteAsController(first.home, *one, value));
        }
        // Home wrote true, but `before` is taken after this, so the light must come back as false.
        first.light->SetValue(false);
        before = kit::ValuesText(first.home);
    }
    camera second(folder.Path());
    EXPECT_EQ(second.heard.Text(), "off\n");  // the camera's callback runs
    EXPECT_EQ(kit::ValuesText(second.home), before);
    EXPECT_EQ(second.log.Text(), "");
}

TEST(HomeChoices, EndWithTheLastPairing) {
    const kit::TemporaryFolder folder;
    std::string fresh;
    {
        camera first(folder.Path());
        fresh = kit::ValuesText(first.home);
        ASSERT_TRUE(hap::WriteAsController(first.home, *first.on, hap::Value(0)));
        ASSERT_TRUE(hap::WriteAsController(first.home, *first.recording, "AQIDBA=="));
        first.choices->Forget();
        // "off" is the write and "on" comes from Forget, which also runs the callback.
        EXPECT_EQ(first.heard.Text(), "off\non\n");
        EXPECT_EQ(kit::ValuesText(first.home), fresh);
    }
    camera second(folder.Path());
    EXPECT_EQ(kit::ValuesText(second.home), fresh);
    EXPECT_EQ(second.heard.Text() + second.log.Text(), "");
}

TEST(HomeChoices, AreSavedLaterIfTheDiskFails) {
    const kit::TemporaryFolder folder;
    {
        camera first(folder / "camera");  // a folder that doesn't exist yet
        ASSERT_TRUE(hap::WriteAsController(first.home, *first.on, hap::Value(0)));
        // Waiting for the failure here keeps the folder from being made too early, which would let
        // the first save succeed.
        ASSERT_TRUE(first.log.Await("camera choices: "));
        ASSERT_TRUE(files::MakeFolders(folder / "camera"));
    }
    EXPECT_EQ(camera(folder / "camera").heard.Text(), "off\n");

    // An unfinished JSON object makes Open fail instead of starting without choices.
    folder.Write("camera/choices.json", "{");
    kit::FakeClock clock;
    EXPECT_FALSE(HomeChoices::Open(folder / "camera", {}, clock, {}));
}

}  // namespace
}  // namespace tarnwel::driver
