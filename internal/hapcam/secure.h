#pragma once

#include <atomic>

#include "homekit/camera/secure_video.h"
#include "internal/hapcam/camera.h"
#include "internal/hapcam/live_views.h"
#include "internal/hapcam/remote_views.h"

namespace tarnwel::hapcam {

// The services that a secure-video camera has instead of RTP stream management, with their
// switches. Turning the camera off ends all views; turning streaming off only refuses new ones.
class secureServices {
public:
    secureServices(cameraCore& core, Secure given);
    ~secureServices();

    void stopAll(const std::string& reason);

    const Secure settings;  // defaults are filled in
    const crypto::Uuid sensor;
    liveViews views;
    remoteViews remote;
    hap::ServicePtr capabilities, global, zones, multiTier, webRTC;

private:
    hap::ServicePtr buildCapabilities() const;
    hap::ServicePtr buildGlobal();
    hap::ServicePtr buildMultiTier(const Bytes& videoTiers, const Bytes& audioTiers);
    hap::CharacteristicPtr bindSwitch(hap::CharacteristicPtr characteristic, std::atomic<bool>& on);
    void cameraTurned(bool on);
    void showStatus();

    bool streamingAllowed() const { return core.home.on() && globalOn && tierOn; }
    camera::OfferStatus remoteAllowed() const;
    camera::SessionResult control(const camera::StreamingControl& request);
    camera::SessionResult start(const camera::StreamingControl& request);

    cameraCore& core;
    Mutex switching;  // so that `status` matches the last write
    std::atomic<bool> globalOn = true;
    std::atomic<bool> tierOn = true;
    const hap::CharacteristicPtr status;
};

}  // namespace tarnwel::hapcam
