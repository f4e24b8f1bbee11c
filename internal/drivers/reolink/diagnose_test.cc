/*
 * Lets a fake camera send a little video and sound and then end the stream itself, and compares
 * the whole line of text that results. The picture fails as well, which shows that neither failure
 * hides the counts or the other error.
 */
#include "internal/drivers/reolink/diagnose.h"

#include "internal/drivers/reolink/protocol/fake_camera_test.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
namespace command = protocol::command;
namespace status = protocol::status;

class Diagnose : public protocol::CameraTest {};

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
    int connections = 0;
    const auto dial = [&](const Context& within) -> Result<protocol::ConnPtr> {
        // The stream uses up the one connection allowed, so the dial for the picture fails here.
        if (++connections > 1) return Error("one connection too many");
        return camera.SignIn(within);
    };
    // The line says 5s although the camera ended the video at once. Both frames together have 16
    // bytes, and the sound's start is cut to 12 octets.
    EXPECT_EQ(
        kit::Show(Watch(context, dial, "subStream", 5s)),
        "subStream: H264 640x360 at 15 fps, 2 frames (1 key) 16 bytes in 5s, audio \"AAC\" "
        "(2 packets, starting ff f1 50 00 00 00 00 00 00 00 00 01), video error: reolink: the "
        "camera ended the video (500); picture 0 bytes (error: one connection too many)");
}

}  // namespace
}  // namespace tarnwel::reolink
