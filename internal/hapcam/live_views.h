#pragma once

#include <map>
#include <memory>

#include "base/threads.h"
#include "internal/hapcam/live_view.h"

namespace tarnwel::hapcam {

// The SRTP sessions of one camera: any number that are set up and wait for their start, for 30 s at
// most, and one that runs. A session that waits is only its sockets and keys.
//
// Any thread may call it, and no call waits for the driver. The destructor does.
class liveViews {
public:
    enum class outcome : uint8_t {
        started,  // also when it had been before
        unknown,
        busy,  // another runs, and this one is dropped
    };

    // What replaces the SSRCs that were announced at the set-up; 0 replaces nothing.
    struct ssrcs {
        uint32_t video;
        uint32_t audio;
    };

    // `inUse` is told when a view begins or ends to run. It is called with a lock held.
    liveViews(cameraCore& core, rtp::Codec codec, std::function<void(bool)> inUse);
    ~liveViews();

    // Gives the answer to the controller, which may be a refusal.
    Bytes setUp(const camera::Endpoints& request, const hap::Session& writer);
    outcome start(const camera::Selected& selected, ssrcs wanted = {});
    bool stop(const camera::SessionID& id, const std::string& reason);  // false: there is none
    void stopRunning(const std::string& reason);
    void stopAll(const std::string& reason);  // those that wait, too

    bool has(const camera::SessionID& id) const;
    bool any() const;

private:
    struct prepared {
        channels link;
        MonoTime expires;
        std::string controller;
        Context viewer;  // ends with his pairing
    };

    bool runs(const camera::SessionID& id) const REQUIRES(mutex);
    bool anotherRuns(const camera::SessionID& id) const;
    void launch(const std::shared_ptr<liveView>& view);
    // Ends the running view, if `is` says that it is the one.
    bool stopIf(const std::function<bool(const liveView&)>& is, const std::string& reason);
    void expire() REQUIRES(mutex);  // and sets the timer for the next

    cameraCore& core;
    const rtp::Codec codec;
    const std::function<void(bool)> inUse;

    mutable Mutex mutex;
    std::map<camera::SessionID, prepared> waiting GUARDED_BY(mutex);
    std::shared_ptr<liveView> running GUARDED_BY(mutex);  // shared with its thread

    Timer expiry;
    Threads threads;
};

}  // namespace tarnwel::hapcam
