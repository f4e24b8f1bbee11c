/*
 * Runs the live-view side of a HomeKit camera: it builds the service that lists the supported
 * formats and turns Home's writes into calls on the views. A write to the setup characteristic
 * prepares a session, and a later write to the selected stream starts or ends it. Setup and start
 * are refused while the camera or its stream switch is off, and turning either off ends the
 * running views. The views report back through a callback that updates the status characteristic.
 */
#include "internal/hapcam/stream_service.h"

#include "base/text.h"
#include "homekit/hap/makers.h"

namespace tarnwel::hapcam {
namespace {

Bytes supportedVideo() {
    using enum camera::H264Profile;
    using enum camera::H264Level;
    const std::vector<camera::Resolution> liveResolutions = {
        {1920, 1024, 30}, {1280, 720, 30}, {1024, 768, 30}, {640, 480, 30}, {640, 360, 30},
        {480, 360, 30},   {480, 270, 30},  {320, 240, 30},  {320, 240, 15}, {320, 180, 30},
    };
    return camera::SupportedVideo({ConstrainedBaseline, Main, High}, {Level31, Level32, Level40},
                                  liveResolutions);
}

Bytes supportedAudio() {
    const auto opus = [](camera::AudioRate rate) {
        return camera::AudioFormat{camera::AudioCodec::Opus, 1, rate,
                                   camera::BitrateMode::Variable};
    };
    return camera::SupportedAudio(/*comfortNoise=*/false,
                                  {opus(camera::AudioRate::KHz16), opus(camera::AudioRate::KHz24)});
}

Bytes statusValue(bool inUse) {
    return camera::Status(inUse ? camera::StreamingStatus::InUse
                                : camera::StreamingStatus::Available);
}

}  // namespace

// The members are initialized in the header's order. The status comes first because build() puts
// it into the service and the callback of the views sets it.
streamService::streamService(cameraCore& core)
    : status(hap::StreamingStatus(statusValue(false))),
      views(core, rtp::Codec::H264, [this](bool inUse) { status->SetValue(statusValue(inUse)); }),
      service(build()),
      core(core) {
    core.home.listen([this](bool cameraOn) {
        if (!cameraOn) views.stopAll(ending::cameraOff);
    });
}

void streamService::addSwitch() {
    append(*service, activeSwitch([this](bool written) {
        // Cleared before stopAll, so that a start which stopAll came too early to end finds the
        // switch off in its second check.
        on = written;
        if (!written) views.stopAll("Home turned streaming off");
    }));
}

hap::ServicePtr streamService::build() {
    const auto selection = hap::SelectedStream();
    selection->OnWrite = std::bind_front(&streamService::select, this);
    const auto endpoints = hap::SetupEndpoints();
    endpoints->OnWrite = std::bind_front(&streamService::setup, this);
    auto built = hap::NewService(
        hap::service::CameraRTPStreamManagement,
        {hap::SupportedVideo(supportedVideo()), hap::SupportedAudio(supportedAudio()),
         hap::SupportedRTP(camera::SupportedRTP({camera::CryptoSuite::Aes128CmSha1Tag80})),
         selection, endpoints, status});
    built->Primary = true;
    return built;
}

Result<hap::Value> streamService::setup(const hap::Value& written, const hap::Session& writer) {
    TRY(const auto request, parseWritten(written, camera::ParseSetup));
    if (allowed()) return hap::Value(views.setUp(request, writer));
    core.logf("camera {}: Home asked for a live view with the camera or its stream off; refused",
              core.name);
    // The refusal is a value with an error status in it, so the write itself succeeds, unlike one
    // that can't be parsed.
    return hap::Value(request.Response(camera::SetupStatus::Error, 0, 0));
}

Result<hap::Value> streamService::select(const hap::Value& written) {
    TRY(const auto selected, parseWritten(written, camera::ParseSelected));
    // Once the value is parsed, only a start can fail the write. A command that no branch names is
    // accepted and changes nothing.
    if (selected.Command == camera::SessionCommand::Start) {
        TRY(start(selected));
    } else if (selected.Command == camera::SessionCommand::End) {
        views.stop(selected.Session, ending::closedByHome);
    } else if (selected.Command == camera::SessionCommand::Reconfigure) {
        core.logf("camera: reconfigure asked; keeping the stream as it is");
    }
    return written;
}

Result<void> streamService::start(const camera::Selected& selected) {
    if (!selected.Video) return hap::Fail(hap::Status::InvalidValue);
    TRY(checkAllowed(selected.Session));
    const auto outcome = views.start(selected);
    if (outcome == liveViews::outcome::unknown) return hap::Fail(hap::Status::InvalidValue);
    if (outcome == liveViews::outcome::busy) return hap::Fail(hap::Status::Busy);
    // Asks again because the camera or the switch may have gone off since the first check. stopAll
    // may then have run before this view was there to be stopped, so it is stopped here and the
    // write fails.
    return checkAllowed(selected.Session);
}

Result<void> streamService::checkAllowed(const camera::SessionID& session) {
    if (allowed()) return {};
    views.stop(session, "Home has the camera or its stream off");
    return hap::Fail(hap::Status::InvalidValue);
}

}  // namespace tarnwel::hapcam
