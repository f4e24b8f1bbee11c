#pragma once

#include <functional>

#include "internal/hapcam/live_views.h"

namespace tarnwel::hapcam {

// RTP stream management: Home uses this service to start live views of an ordinary camera.
class streamService {
public:
    explicit streamService(cameraCore& core);

    bool allowed() const { return !homeOff || !homeOff(); }

    std::function<bool()> homeOff;  // see Camera::setHomeOff
    const hap::CharacteristicPtr status;
    liveViews views;
    const hap::ServicePtr service;

private:
    hap::ServicePtr build();
    Result<hap::Value> setup(const hap::Value& written, const hap::Session& writer);
    Result<hap::Value> select(const hap::Value& written);
    Result<void> start(const camera::Selected& selected);

    cameraCore& core;
};

}  // namespace tarnwel::hapcam
