#include "internal/drivers/reolink/diagnose.h"

#include "internal/drivers/reolink/protocol/fake_camera_test.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
namespace command = protocol::command;
namespace status = protocol::status;

class Diagnose : public protocol::CameraTest {
protected:
    // The camera accepts only one connection.
    const Dialer dial = [this](const Context& within) -> Result<std::unique_ptr<protocol::Conn>> {
        if (std::exchange(dialled, true)) return Error("one connection too many");
        return camera.SignIn(within);
    };
    bool dialled = false;
};

TEST_F(Diagnose, TakesAPictureEvenIfTheStreamEndsEarly) {
    camera.On[command::StartLive] = [&](const Request& to) {
        camera.Reply(to, status::Ok, "<Preview/>");
        camera.Send(
            to.Command, 0, status::Ok,
            kit::FromHex("31303032 20000000 80020000 68010000 000f 0000000000000000000000000000"
                         "30306463 48323634 08000000 00000000 0000000000000000 0102030405060708"
                         "30357762 1000 1000 fff15000000000000000000102030405"
                         "30357762 0300 0300 aaaaaa 0000000000"
                         "30316463 48323634 08000000 00000000 0000000000000000 0102030405060708"));
        camera.Send(to.Command, 0, 500, {});
    };
    const auto info = Watch(context, dial, "subStream", 5s);
    ASSERT_TRUE(info && info->VideoErr && info->PictureErr);
    EXPECT_EQ(Format("{} {}x{}@{}, {} frames ({} key) {} bytes, {} {} {}", info->Codec, info->Width,
                     info->Height, info->FPS, info->Frames, info->KeyFrames, info->Bytes,
                     info->AudioFrames, info->Audio, Hex(info->AudioHead)),
              "H264 640x360@15, 2 frames (1 key) 16 bytes, 2 AAC fff150000000000000000001");
    EXPECT_EQ(info->VideoErr->Text(), "reolink: the camera ended the video (500)");
    EXPECT_EQ(info->PictureErr->Text(), "one connection too many");
}

TEST_F(Diagnose, ListeningFailsIfItEndsEarly) {
    const std::pair<std::function<void()>, bool> cases[] = {
        {[&] { clock.Advance(1s); }, true},
        {[&] { camera.HangUp(); }, false},
        {[&] { context.Cancel(); }, false},
    };
    camera.Answer(command::StartAlarms, status::Ok);
    for (const auto& [whileSilent, want] : cases) {
        camera.WhileSilent = whileSilent;
        dialled = false;
        const auto listened = WatchAlarms(context, dial, 30s, [](const auto&) {});
        EXPECT_EQ(listened.has_value(), want) << kit::Show(listened);
    }
}

}  // namespace
}  // namespace tarnwel::reolink
