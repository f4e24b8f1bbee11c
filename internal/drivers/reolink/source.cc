#include "internal/drivers/reolink/source.h"

#include <utility>

#include "base/text.h"
#include "base/wait.h"
#include "internal/drivers/reolink/view_relay.h"
#include "internal/hapcam/camera.h"
#include "media/transcode/video.h"

namespace tarnwel::reolink {
namespace {

void awaitEnd(const Context& context) { std::ignore = Signal().Wait(context); }

// Adds one to a number for as long as it exists.
class count {
public:
    explicit count(std::atomic<int>& number) : number(number) { number++; }
    ~count() { number--; }
    count(const count&) = delete;
    count& operator=(const count&) = delete;

private:
    std::atomic<int>& number;
};

// One live view. Home, the camera, the reader, ffmpeg and the accessory can all end it, but they
// only end the relay's context. A single thread then closes everything, starting with the reader.
// So nothing can start a transcoder after that, and no thread waits for itself.
class stream final : public hapcam::Stream {
public:
    stream(const Context& life, Streaming& streaming, Sessions& sessions, hapcam::Sink sink)
        : sessions(sessions), relay(life, streaming, std::move(sink)), done(life.Detached()) {}
    ~stream() override { relay.Life.Cancel(); }

    Result<void> Start(const Context& context) {
        counted.emplace(sessions.LiveViews);
        TRY(open(context));
        closer = Thread("reolink view", [this] { closeAtEnd(); });
        return {};
    }

    void Close() override {
        relay.Life.Cancel();
        awaitEnd(done);
    }
    Context Done() const override { return done; }
    void KeyFrame() override {}  // the camera has no such request
    void Talk(const rtp::Packet&) override {}

private:
    Result<void> open(const Context& context) {
        Scope opening(context);
        const EndHook closed(relay.Life, [&] { opening.Cancel(); });
        relay.prepare(opening);
        TRY(auto conn, sessions.Dial(opening));
        TRY(view, protocol::Live(opening, std::move(conn), relay.cameraStream(),
                                 [this](const protocol::Media& media) { relay.take(media); }));
        return {};
    }

    void closeAtEnd() {
        {
            const EndHook ended(view->Done(), [this] { relay.Life.Cancel(); });
            awaitEnd(relay.Life);
        }
        const auto failure = view->Err();
        view.reset();
        counted.reset();
        relay.finish(failure);
        done.Cancel();
    }

    Sessions& sessions;
    viewRelay relay;
    Scope done;
    // Only the closer uses these two once it runs.
    std::optional<count> counted;
    std::unique_ptr<protocol::LiveView> view;
    Thread closer;
};

PictureSize offeredSize(const Account& camera) {
    const auto offered = hapcam::WithDefaults(
        {.Width = camera.MainWidth, .Height = camera.MainHeight, .FPS = camera.MainFPS});
    return {offered.Width, offered.Height, offered.FPS};
}

}  // namespace

Source::Source(const Context& life, const Account& camera, Sessions& sessions, Battery& battery,
               Logf logf, std::function<void(const PictureSize&)> sized)
    : life(life),
      sessions(sessions),
      battery(battery),
      sized(std::move(sized)),
      streaming{.Camera = camera,
                .Logf = std::move(logf),
                .OnSize = [this](const PictureSize& size) { checkSize(size); }} {}

Result<std::unique_ptr<hapcam::Stream>> Source::Live(const Context& context, hapcam::Sink sink) {
    auto opened = std::make_unique<stream>(life, streaming, sessions, std::move(sink));
    TRY(opened->Start(context));
    return opened;
}

Result<Bytes> Source::Snapshot(const Context& context) {
    if (sessions.LiveViews > 0) return pictureOfView(context);
    if (hasNoPictures && !transcode::Available()) {
        return Error("reolink: without ffmpeg there are no pictures of this camera");
    }
    Bytes picture;
    TRY(sessions.Run(context, [&](const Context& call, protocol::Conn& conn) -> Result<void> {
        TRY(picture, takePicture(call, conn));
        battery.Refresh(call, conn);
        return {};
    }));
    return picture;
}

// How long a camera that has given no picture yet may be silent when it is asked for one. Then
// there is still time for a short view.
constexpr auto firstPicture = std::chrono::seconds(5);

// Some cameras refuse the request for a picture or don't answer it. Their picture is the first key
// frame of a short view. A camera that is only busy may do the same, so it is asked again.
Result<Bytes> Source::takePicture(const Context& context, protocol::Conn& conn) {
    std::optional<Error> failure;
    if (!hasNoPictures) {
        const auto usual = conn.Timeout;
        if (!hasPictures && transcode::Available()) conn.Timeout = firstPicture;
        auto taken = protocol::Snapshot(context, conn);
        conn.Timeout = usual;
        if (taken) {
            hasPictures = true;
            return taken;
        }
        failure = taken.error();
        if (Is(*failure, protocol::ErrNoPictures)) hasNoPictures = true;
        if (!transcode::Available()) return *failure;
    }
    if (sessions.LiveViews > 0) return pictureOfView(context);  // it has begun meanwhile
    KeyFrame frame;
    const auto viewed = protocol::Glimpse(context, conn, [&](const protocol::Media& first) {
        frame = {first.Codec, Copy(first.Data)};
    });
    if (!viewed) return failure.value_or(viewed.error());
    if (failure && Is(*failure, ErrTimeout) && !hasPictures) hasNoPictures = true;
    return transcode::Picture(context, frame.Codec, frame.Data);
}

Result<Bytes> Source::pictureOfView(const Context& context) {
    if (const auto frame = streaming.Latest.Get(); !frame->Data.empty()) {
        if (auto made = transcode::Picture(context, frame->Codec, frame->Data)) return made;
    }
    return Error("reolink: a live view is on; no picture meanwhile", hapcam::ErrStreaming);
}

void Source::checkSize(const PictureSize& size) {
    if (size == offeredSize(streaming.Camera) || sizeReported.exchange(true)) return;
    streaming.Logf(
        "its picture is {}x{} at {} fps, not what Home was offered; saved for the next "
        "start, then remove the camera from Home and add it again",
        size.Width, size.Height, size.FPS);
    if (sized) reports.Start("reolink size", [this, size] { sized(size); });
}

}  // namespace tarnwel::reolink
