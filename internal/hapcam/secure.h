#pragma once

#include <atomic>

#include "homekit/camera/secure_video.h"
#include "internal/hapcam/camera.h"
#include "internal/hapcam/live_views.h"
#include "internal/hapcam/remote_views.h"

namespace tarnwel::hapcam {

// The services that a secure-video camera has in place of RTP stream management, and Home's
// switches in them. That of the camera ends what runs; those of streaming only refuse new views.
class secureServices {
public:
    secureServices(cameraCore& core, Secure given);
    ~secureServices();

    bool cameraOn() const { return camOn && recorderOn; }
    void switchFromRecorder(bool on);
    void stopAll(const std::string& reason);

    std::function<void(bool on)> turned;  // see Camera::setTurned

    const Secure settings;  // with the defaults
    const crypto::Uuid sensor;
    liveViews views;
    remoteViews remote;
    hap::ServicePtr capabilities, global, zones, multiTier, webRTC;

private:
    hap::ServicePtr buildCapabilities() const;
    hap::ServicePtr buildGlobal();
    hap::ServicePtr buildMultiTier(const Bytes& videoTiers, const Bytes& audioTiers);
    hap::CharacteristicPtr bindSwitch(hap::CharacteristicPtr characteristic, std::atomic<bool>& on);
    void set(std::atomic<bool>& homeSwitch, bool on);
    void stopViewsIfOff();

    bool streamingAllowed() const { return cameraOn() && globalOn && tierOn; }
    camera::OfferStatus remoteAllowed() const;
    camera::SessionResult control(const camera::StreamingControl& request);
    camera::SessionResult start(const camera::StreamingControl& request);

    Mutex switching;  // so that `status` shows the last of two writes
    std::atomic<bool> camOn = true;
    std::atomic<bool> recorderOn = true;  // Home's second switch of the camera
    std::atomic<bool> globalOn = true;
    std::atomic<bool> tierOn = true;
    const hap::CharacteristicPtr status;
};

}  // namespace tarnwel::hapcam
