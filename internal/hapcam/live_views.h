#pragma once

#include <memory>
#include <vector>

#include "base/threads.h"
#include "internal/hapcam/channel.h"
#include "internal/hapcam/core.h"
#include "media/rtp/nal.h"

namespace tarnwel::hapcam {

class liveView;  // one that Home has started

struct channels {
    std::unique_ptr<channel> video;
    std::unique_ptr<channel> audio;
};

// The SRTP sessions of one camera. One runs at a time; any number may wait for their start, for up
// to 30 s. A waiting session has only its sockets and keys.
//
// Any thread may call it. No call waits for the driver, except the destructor.
class liveViews {
public:
    enum class outcome : uint8_t {
        started,  // or it is already running
        unknown,
        busy,  // another view is running; this session is dropped
    };

    // Replace the SSRCs that the set-up announced; 0 keeps one.
    struct ssrcs {
        uint32_t video;
        uint32_t audio;
    };

    // `inUse` is called when a view starts or ends, with a lock held.
    liveViews(cameraCore& core, rtp::Codec codec, std::function<void(bool)> inUse);
    ~liveViews();

    // Returns the answer for the controller, which may be a refusal.
    Bytes setUp(const camera::Endpoints& request, const hap::Session& writer);
    outcome start(const camera::Selected& selected, ssrcs wanted = {});
    bool stop(const camera::SessionID& id, const std::string& reason);  // false if there is none
    void stopRunning(const std::string& reason);
    void stopAll(const std::string& reason);  // also those that wait

    bool has(const camera::SessionID& id) const;
    bool any() const;

private:
    struct prepared {
        camera::SessionID id;
        channels link;
        MonoTime expires;
        std::string controller;
        Context viewer;  // ends when its pairing is removed
    };

    bool runs(const camera::SessionID& id) const REQUIRES(mutex);
    bool anotherRuns(const camera::SessionID& id) const;
    void launch(const std::shared_ptr<liveView>& view);
    void stopView(const liveView& view, const std::string& reason);  // if it still runs
    // Ends the running view if `is` returns true for it.
    bool stopIf(const std::function<bool(const liveView&)>& is, const std::string& reason);
    void expire() REQUIRES(mutex);  // also sets the timer for the next session

    cameraCore& core;
    const rtp::Codec codec;
    const std::function<void(bool)> inUse;

    mutable Mutex mutex;
    std::vector<prepared> waiting GUARDED_BY(mutex);      // the oldest first
    std::shared_ptr<liveView> running GUARDED_BY(mutex);  // shared with its thread

    Timer expiry;
    Threads threads;
};

}  // namespace tarnwel::hapcam
