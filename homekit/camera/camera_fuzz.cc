#include <cstdlib>

#include "homekit/camera/recording.h"
#include "homekit/camera/secure_video.h"
#include "homekit/camera/stream.h"

// Uses the input for every value that a controller writes to a camera.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    using namespace tarnwel;
    using namespace tarnwel::camera;
    const ByteView value(octets, size);
    (void)ParseSelected(value);
    (void)ParseRecording(value);
    (void)ParseStreamingControl(value);
    (void)ParseSolicitOffer(value);
    (void)ParseAnswer(value);
    (void)ParseReoffer(value);
    (void)ParseSessionUpdate(value);
    (void)ParseWebRTCControl(value);

    // A refusal echoes the request, and has its layout.
    if (const auto request = ParseSetup(value)) {
        const auto echo = ParseSetup(request->Response(SetupStatus::Error, 0, 0));
        if (!echo || echo->Addr != request->Addr || echo->Audio.Key != request->Audio.Key)
            std::abort();
    }
    return 0;
}
