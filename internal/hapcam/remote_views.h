#pragma once

#include <memory>
#include <vector>

#include "base/threads.h"
#include "homekit/camera/secure_video.h"
#include "internal/hapcam/core.h"
#include "internal/hapcam/remote_media.h"

namespace tarnwel::hapcam {

class remoteView;

// The remote views of a secure-video camera, up to six, and the service for their signalling.
//
// Any thread may call it. No call waits for the driver, except the destructor.
class remoteViews {
public:
    // `allowed` returns Success, or the refusal that the camera's other switches cause.
    remoteViews(cameraCore& core, const Secure& settings,
                std::function<camera::OfferStatus()> allowed);
    ~remoteViews();

    hap::ServicePtr buildService(const crypto::Uuid& sensor, const Bytes& videoTiers,
                                 const Bytes& audioTiers);
    void stopAll(const std::string& reason);
    bool any() const;

private:
    template <class Request>
    hap::CharacteristicPtr controlPoint(hap::TypeCode type, Result<Request> (*parse)(ByteView),
                                        Bytes (remoteViews::*handle)(const Request&));
    hap::CharacteristicPtr solicitationPoint();
    Bytes solicitOffer(const hap::Session& viewer);
    Bytes provideAnswer(const camera::Answer& answer);
    Bytes reoffer(const camera::Reoffer& request);
    Bytes updateSession(const camera::SessionUpdate& update);
    Bytes control(const camera::WebRTCControl& request);

    bool reservePlace(const std::string& controller);
    Result<camera::Offer> open(const hap::Session& viewer);  // uses a reserved place
    std::shared_ptr<remoteView> find(const camera::SessionID& id) const;
    void stop(const camera::SessionID& id, const std::string& reason);

    cameraCore& core;
    const Secure& settings;
    const std::function<camera::OfferStatus()> allowed;
    const hap::CharacteristicPtr count;
    std::atomic<bool> on = true;

    mutable Mutex mutex;
    std::vector<std::shared_ptr<remoteView>> views GUARDED_BY(mutex);  // the oldest first
    size_t reserved GUARDED_BY(mutex) = 0;  // places of views whose offer isn't finished

    Threads threads;
};

}  // namespace tarnwel::hapcam
