/*
 * Builds the services of a HomeKit camera and passes Home's writes on to the live views and the
 * picture cache. New and NewSecure create a cameraCore and either a streamService or a
 * secureServices on it; the Camera constructor then copies the service pointers to its public
 * members and places them in the order of allParts. To start an ordinary live view, Home writes
 * the endpoints, which setup answers, and then the selected stream, which select starts. For such
 * a camera, turning a switch off refuses new views and ends the running ones.
 */
#include "internal/hapcam/camera.h"

#include "base/text.h"
#include "base/utf8.h"
#include "homekit/hap/makers.h"
#include "internal/hapcam/recorder.h"
#include "internal/hapcam/secure.h"
#include "internal/hapcam/snapshots.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

// A service of our own: it gives the home app the time of the picture, in seconds since 1970.
constexpr hap::TypeCode pictureService = "C685E470-816D-4003-92C8-EB3D29EBFDF9";
constexpr hap::NumberMaker pictureTaken{.Type = "77DE5601-927B-4BB8-970A-9A54170284D0",
                                        .Format = hap::ValueFormat::Uint32};

struct part {
    hap::ServicePtr Camera::*service;
    const char* name;
};

// The constructor places services in this order and Services() returns them in it, skipping null
// members. A paired home knows a service by its place, so moving a row, or adding one before the
// end, could change what it sees.
constexpr part allParts[] = {
    {&Camera::Stream, "stream"},       {&Camera::Capabilities, "capabilities"},
    {&Camera::Global, "global"},       {&Camera::Zones, "zones"},
    {&Camera::MultiTier, "multitier"}, {&Camera::Mic, "microphone"},
    {&Camera::Speaker, "speaker"},     {&Camera::Picture, "picture"},
    {&Camera::WebRTC, "webrtc"},
};

// The write callback keeps a reference to `off`, which lies in the core, so the core must live as
// long as Home can write to the service.
hap::ServicePtr withMute(hap::TypeCode type, std::atomic<bool>& off) {
    return hap::NewService(type, {onSwitch(hap::Mute(), [&off](bool muted) { off = muted; })});
}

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

// RTP stream management: Home uses this service to start live views of an ordinary camera.
class streamService {
public:
    explicit streamService(cameraCore& core)
        : status(hap::StreamingStatus(statusValue(false))),
          views(core, rtp::Codec::H264,
                [this](bool inUse) { status->SetValue(statusValue(inUse)); }),
          service(build()),
          core(core) {
        core.home.listen([this](bool cameraOn) {
            if (!cameraOn) views.stopAll(ending::cameraOff);
        });
    }

    // Adds Home's own switch for the stream, which only a camera that records has.
    void addSwitch() {
        append(*service, activeSwitch([this](bool written) {
            // The flag changes before the views end. A start that slips in between sees it in its
            // second check, whereas the other order could leave that view running.
            on = written;
            if (!written) views.stopAll("Home turned streaming off");
        }));
    }
    // `on` stays true until Home writes to the switch, so without addSwitch only the camera's own
    // switch counts.
    bool allowed() const { return core.home.on() && on; }

    // Members are built in the order of their declaration. build() puts `status` into the service,
    // so `status` must stay before `service`.
    const hap::CharacteristicPtr status;
    liveViews views;
    const hap::ServicePtr service;

private:
    hap::ServicePtr build() {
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

    // A refusal because of the switches is a successful write whose response carries the Error
    // status; a request that can't be parsed fails the write itself.
    Result<hap::Value> setup(const hap::Value& written, const hap::Session& writer) {
        TRY(const auto request, parseWritten(written, camera::ParseSetup));
        if (allowed()) return hap::Value(views.setUp(request, writer));
        core.logf(
            "camera {}: Home asked for a live view with the camera or its stream off; refused",
            core.name);
        return hap::Value(request.Response(camera::SetupStatus::Error, 0, 0));
    }

    // Returns the written value as the new one. End stops the view without a look at the switches,
    // and commands not handled here succeed and change nothing, as Reconfigure does.
    Result<hap::Value> select(const hap::Value& written) {
        TRY(const auto selected, parseWritten(written, camera::ParseSelected));
        if (selected.Command == camera::SessionCommand::Start) {
            TRY(start(selected));
        } else if (selected.Command == camera::SessionCommand::End) {
            views.stop(selected.Session, ending::closedByHome);
        } else if (selected.Command == camera::SessionCommand::Reconfigure) {
            core.logf("camera: reconfigure asked; keeping the stream as it is");
        }
        return written;
    }

    // Checks the switches before and after views.start. If Home turns one off in between, stopAll
    // may run before this view exists and miss it; the second check then stops it and fails the
    // write.
    Result<void> start(const camera::Selected& selected) {
        if (!selected.Video) return hap::Fail(hap::Status::InvalidValue);
        TRY(checkAllowed(selected.Session));
        const auto outcome = views.start(selected);
        if (outcome == liveViews::outcome::unknown) return hap::Fail(hap::Status::InvalidValue);
        if (outcome == liveViews::outcome::busy) return hap::Fail(hap::Status::Busy);
        return checkAllowed(selected.Session);
    }

    Result<void> checkAllowed(const camera::SessionID& session) {
        if (allowed()) return {};
        views.stop(session, "Home has the camera or its stream off");
        return hap::Fail(hap::Status::InvalidValue);
    }

    cameraCore& core;
    std::atomic<bool> on = true;
};

}  // namespace

// Has either `ordinary` or `secure`. They come last, so that their views end before the rest is
// destroyed.
struct Camera::inside {
    // The name may come from a cloud.
    inside(Clock& clock, Source& source, std::string_view name, Logf logf)
        : core{clock, source, OneLine(name), logf ? std::move(logf) : [](const std::string&) {}},
          pictures(core) {
        // The callback holds `this`, so an `inside` must stay where it was made; New and NewSecure
        // hand over only the pointer.
        core.pictureChanged = [this] { pictures.markStale(); };
    }

    bool streaming() const {
        return secure ? secure->views.any() || secure->remote.any() : ordinary->views.any();
    }
    // An ordinary camera gives pictures only while its stream switch is on too; for a secure one
    // the camera's switch alone decides.
    bool picturesAllowed() const { return secure ? core.home.on() : ordinary->allowed(); }

    // `pictures` and both service sets are built on `core`, so it is declared first and destroyed
    // last.
    cameraCore core;
    snapshotCache pictures;
    hap::CharacteristicPtr taken;
    std::unique_ptr<streamService> ordinary;
    std::unique_ptr<secureServices> secure;
};

std::unique_ptr<Camera> New(Clock& clock, Source& source, std::string_view name, const Place& place,
                            Logf logf) {
    auto parts = std::make_unique<Camera::inside>(clock, source, name, std::move(logf));
    parts->ordinary = std::make_unique<streamService>(parts->core);
    return std::make_unique<Camera>(std::move(parts), place);
}

std::unique_ptr<Camera> NewSecure(Clock& clock, Source& source, std::string_view name,
                                  const Place& place, Logf logf, Secure secure) {
    auto parts = std::make_unique<Camera::inside>(clock, source, name, std::move(logf));
    parts->secure = std::make_unique<secureServices>(parts->core, std::move(secure));
    return std::make_unique<Camera>(std::move(parts), place);
}

// Just one of `secure` and `ordinary` is set here, so members of the other kind stay null and
// aren't placed below.
Camera::Camera(std::unique_ptr<inside> given, const Place& place) : parts(std::move(given)) {
    if (const auto& secure = parts->secure) {
        Capabilities = secure->capabilities;
        Global = secure->global;
        Zones = secure->zones;
        MultiTier = secure->multiTier;
        WebRTC = secure->webRTC;
    } else {
        Stream = parts->ordinary->service;
    }
    Mic = withMute(hap::service::Microphone, parts->core.micOff);
    Speaker = withMute(hap::service::Speaker, parts->core.speakerOff);
    parts->taken = pictureTaken();
    Picture = hap::NewService(pictureService, {hap::Name("Picture"), parts->taken});
    for (const auto& [member, name] : allParts) {
        if (const auto& service = this->*member) place(service, name);
    }
}

Camera::~Camera() { Close(); }

const std::string& Camera::Name() const { return parts->core.name; }
bool Camera::Secure() const { return parts->secure != nullptr; }

std::vector<hap::ServicePtr> Camera::Services() const {
    std::vector<hap::ServicePtr> services;
    for (const auto& one : allParts) {
        if (const auto& service = this->*one.service) services.push_back(service);
    }
    return services;
}

// The switches come before the cache, so even a cached picture isn't given out while Home has the
// camera off. The published time is that of the picture returned, not of the call.
Result<Bytes> Camera::Snapshot(const Context& context) {
    if (!parts->picturesAllowed()) return ErrCameraOff;
    TRY(auto picture, parts->pictures.get(context, /*keepStale=*/parts->streaming()));
    parts->taken->SetValue(UnixSeconds(picture.Taken));
    return std::move(picture.JPEG);
}

void Camera::PictureChanged() { parts->pictures.markStale(); }

// Without permission the cached picture is still marked stale, so that one from before the event
// isn't taken for fresh once Home allows pictures again.
bool Camera::FetchPicture() {
    const bool allowed = parts->picturesAllowed();
    allowed ? parts->pictures.fetchNext() : parts->pictures.markStale();
    return allowed;
}

WallTime Camera::Taken() const { return parts->pictures.taken(); }
void Camera::SetSnapshotLife(Duration life) { parts->pictures.setLife(life); }

std::unique_ptr<Recorder> Camera::EnableRecording(const Place& place,
                                                  const hap::ServicePtr& motion) {
    // Appends to a service that is already placed, so it must happen before publication, and a
    // second call would add a second switch.
    if (parts->ordinary) parts->ordinary->addSwitch();
    return std::make_unique<Recorder>(*this, place, motion);
}

void Camera::Close() {
    if (parts->secure) {
        parts->secure->stopAll(ending::helperStopped);
    } else {
        parts->ordinary->views.stopAll(ending::helperStopped);
    }
}

cameraCore& Camera::core() const { return parts->core; }

void Camera::awaitPicture(const Context& context) const { parts->pictures.awaitNext(context); }

const crypto::Uuid& Camera::sensor() const { return parts->secure->sensor; }

}  // namespace tarnwel::hapcam
