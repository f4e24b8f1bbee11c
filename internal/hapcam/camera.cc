#include "internal/hapcam/camera.h"

#include "base/utf8.h"
#include "homekit/hap/makers.h"
#include "internal/hapcam/recorder.h"
#include "internal/hapcam/secure.h"
#include "internal/hapcam/snapshots.h"
#include "internal/hapcam/stream_service.h"

namespace tarnwel::hapcam {

using namespace std::chrono_literals;

// Has either `ordinary` or `secure`. They come last, so that their views end before the rest is
// destroyed.
struct Camera::inside {
    // The name may come from a cloud.
    inside(Clock& clock, Source& source, std::string_view name, Logf logf)
        : core{clock, source, OneLine(name), logf ? std::move(logf) : [](const std::string&) {}},
          pictures(core) {
        core.refreshPicture = [this] { pictures.refresh(); };
    }

    bool streaming() const {
        return secure ? secure->views.any() || secure->remote.any() : ordinary->views.any();
    }
    bool picturesAllowed() const { return secure ? core.home.on() : ordinary->allowed(); }

    cameraCore core;
    snapshotCache pictures;
    hap::CharacteristicPtr taken;
    std::unique_ptr<streamService> ordinary;
    std::unique_ptr<secureServices> secure;
};

namespace {

// A service of our own: it gives the home app the time of the picture, in seconds since 1970.
constexpr hap::TypeCode pictureService = "C685E470-816D-4003-92C8-EB3D29EBFDF9";
constexpr hap::NumberMaker pictureTaken{.Type = "77DE5601-927B-4BB8-970A-9A54170284D0",
                                        .Format = hap::ValueFormat::Uint32};

struct part {
    hap::ServicePtr Camera::*service;
    const char* name;
};

constexpr part allParts[] = {
    {&Camera::Stream, "stream"},       {&Camera::Capabilities, "capabilities"},
    {&Camera::Global, "global"},       {&Camera::Zones, "zones"},
    {&Camera::MultiTier, "multitier"}, {&Camera::Mic, "microphone"},
    {&Camera::Speaker, "speaker"},     {&Camera::Picture, "picture"},
    {&Camera::WebRTC, "webrtc"},
};

hap::ServicePtr withMute(hap::TypeCode type, std::atomic<bool>& off) {
    return hap::NewService(type, {onSwitch(hap::Mute(), [&off](bool muted) { off = muted; })});
}

std::unique_ptr<Camera> placed(std::unique_ptr<Camera::inside> parts, const Place& place) {
    auto made = std::make_unique<Camera>(std::move(parts));
    for (const auto& [member, name] : allParts) {
        if (const auto& service = (*made).*member) place(service, name);
    }
    return made;
}

}  // namespace

std::unique_ptr<Camera> New(Clock& clock, Source& source, std::string_view name, const Place& place,
                            Logf logf) {
    auto parts = std::make_unique<Camera::inside>(clock, source, name, std::move(logf));
    parts->ordinary = std::make_unique<streamService>(parts->core);
    return placed(std::move(parts), place);
}

std::unique_ptr<Camera> NewSecure(Clock& clock, Source& source, std::string_view name,
                                  const Place& place, Logf logf, Secure secure) {
    auto parts = std::make_unique<Camera::inside>(clock, source, name, std::move(logf));
    parts->secure = std::make_unique<secureServices>(parts->core, std::move(secure));
    return placed(std::move(parts), place);
}

Camera::Camera(std::unique_ptr<inside> given) : parts(std::move(given)) {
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

Result<Bytes> Camera::Snapshot(const Context& context) {
    if (!parts->picturesAllowed()) return ErrCameraOff;
    TRY(auto picture, parts->pictures.get(context, /*keepStale=*/parts->streaming()));
    parts->taken->SetValue(UnixSeconds(picture.Taken));
    return std::move(picture.JPEG);
}

void Camera::Refresh() { parts->pictures.refresh(); }

void Camera::Renew() {
    if (parts->picturesAllowed()) {
        parts->pictures.renew();
    } else {
        parts->pictures.refresh();
    }
}

WallTime Camera::Taken() const { return parts->pictures.taken(); }
void Camera::SetSnapshotLife(Duration life) { parts->pictures.setLife(life); }

std::unique_ptr<Recorder> Camera::EnableRecording(const Place& place,
                                                  const hap::ServicePtr& motion) {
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

Clock& Camera::clock() const { return parts->core.clock; }
Source& Camera::source() const { return parts->core.source; }
const Logf& Camera::logf() const { return parts->core.logf; }

homeSwitches& Camera::home() const { return parts->core.home; }

void Camera::awaitRenewal(const Context& context) const {
    parts->pictures.awaitRenewal(Scope(context, 3s));
}

const crypto::Uuid& Camera::sensor() const { return parts->secure->sensor; }

}  // namespace tarnwel::hapcam
