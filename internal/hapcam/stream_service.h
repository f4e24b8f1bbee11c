#pragma once

#include <functional>

#include "internal/hapcam/live_views.h"

namespace tarnwel::hapcam {

// RTP stream management: Home uses this service to start live views of an ordinary camera.
class streamService {
public:
    explicit streamService(cameraCore& core);

    void addSwitch();  // Home's own for the stream, which only a camera that records has
    bool allowed() const { return core.home.on() && on; }

    const hap::CharacteristicPtr status;
    liveViews views;
    const hap::ServicePtr service;

private:
    hap::ServicePtr build();
    Result<hap::Value> setup(const hap::Value& written, const hap::Session& writer);
    Result<hap::Value> select(const hap::Value& written);
    Result<void> start(const camera::Selected& selected);
    Result<void> checkAllowed(const camera::SessionID& session);

    cameraCore& core;
    std::atomic<bool> on = true;
};

}  // namespace tarnwel::hapcam
