#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "base/threads.h"
#include "internal/drivers/reolink/battery.h"
#include "internal/drivers/reolink/streaming.h"
#include "internal/hapcam/source.h"

namespace tarnwel::reolink {

// The camera's live views and pictures. It must outlive its streams. They end with `life`.
class Source final : public hapcam::Source {
public:
    // `sized` is called once, on its own thread, if a secure-video camera's main stream differs
    // from the one offered to Home. It is optional.
    Source(const Context& life, const Account& camera, Sessions& sessions, Battery& battery,
           Logf logf, std::function<void(const PictureSize&)> sized = {});

    Result<std::unique_ptr<hapcam::Stream>> Live(const Context& context,
                                                 hapcam::Sink sink) override;
    Result<Bytes> Snapshot(const Context& context) override;
    // Only from a stream that runs already, so a further one needn't wait for a picture.
    bool PicturesWhileStreaming() const override { return sessions.LiveViews > 0; }

private:
    Result<Bytes> takePicture(const Context& context, protocol::Conn& conn);
    Result<Bytes> pictureOfView(const Context& context);
    void checkSize(const PictureSize& size);

    const Context life;
    Sessions& sessions;
    Battery& battery;
    const std::function<void(const PictureSize&)> sized;
    Streaming streaming;
    std::atomic<bool> sizeReported = false;
    std::atomic<bool> hasPictures = false;    // it has given one by the command for them
    std::atomic<bool> hasNoPictures = false;  // it lacks that command

    Threads reports;
};

}  // namespace tarnwel::reolink
