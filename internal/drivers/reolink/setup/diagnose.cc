/*
 * Signs in to a camera, reads one thing from it and returns the answer or the error. Single
 * exchanges go through `ask`, which opens a connection for each. The video check moves its
 * connection into a live view whose callback fills a shared `info`, so the picture afterwards
 * needs a second sign-in. Listening for alarms runs under a timed scope inside the caller's
 * context, which bounds how long it takes.
 */
#include "internal/drivers/reolink/setup/diagnose.h"

#include <algorithm>

#include "base/wait.h"
#include "internal/drivers/reolink/protocol/live.h"

namespace tarnwel::reolink::setup {
namespace {

using protocol::MediaKind;

constexpr size_t audioHeadSize = 12;

// Runs one exchange on its own connection.
template <class T>
Result<T> ask(const Context& context, const Target& target, std::string_view password,
              const Network& network, Result<T> (*exchange)(const Context&, protocol::Conn&)) {
    TRY(const auto in, SignIn(context, target, {std::string(password)}, network));
    // The answer is kept, not returned at once, so that the logout also happens after a failed
    // exchange.
    auto answer = exchange(context, *in.Conn);
    in.Conn->Logout(context);
    return answer;
}

void count(VideoInfo& info, const protocol::Media& media) {
    if (media.IsVideo()) {
        info.Codec = media.Codec;
        info.Frames++;
        info.KeyFrames += media.Kind == MediaKind::KeyFrame ? 1 : 0;
        info.Bytes += media.Data.size();
    } else if (media.Kind == MediaKind::Info) {
        info.Width = media.Width;
        info.Height = media.Height;
        info.FPS = media.FPS;
    } else {
        // Whatever is neither video, info nor AAC is counted as ADPCM.
        info.Audio = media.Kind == MediaKind::Aac ? "AAC" : "ADPCM";
        // The old value of the counter is tested, so only the first packet is kept: a packet of
        // 300 bytes leaves 12 here, one of 5 leaves 5.
        if (info.AudioFrames++ == 0) {
            info.AudioHead = Copy(media.Data.first(std::min(media.Data.size(), audioHeadSize)));
        }
    }
}

// Only the view's thread uses `info` until this returns. Returns why the view failed to start or
// ended early.
std::optional<Error> watchVideo(const Context& context, std::unique_ptr<protocol::Conn> conn,
                                std::string_view stream, Duration time, VideoInfo& info) {
    const auto view = protocol::Live(context, std::move(conn), stream,
                                     [&](const protocol::Media& media) { count(info, media); });
    if (!view) return view.error();
    Scope watching(context);
    // Cancelling the scope wakes the sleep below, so a view that dies after 2 of 30 seconds is
    // reported at once.
    const EndHook viewEnded((*view)->Done(), [&] { watching.Cancel(); });
    (void)Sleep(watching, time);  // if the view ends early, the count is just shorter
    (*view)->Close();
    return (*view)->Err();
}

}  // namespace

Result<VideoInfo> Watch(const Context& context, const Target& target, std::string_view password,
                        std::string_view stream, Duration time, const Network& network) {
    TRY(auto in, SignIn(context, target, {std::string(password)}, network));
    in.Conn->Trace = network.Trace;
    VideoInfo info{.Stream = std::string(stream)};
    // A video error is stored and not returned, so the picture is still tried.
    info.VideoErr = watchVideo(context, std::move(in.Conn), stream, time, info);

    if (const auto picture = ask(context, target, password, network, protocol::Snapshot)) {
        info.PictureBytes = picture->size();
    } else {
        info.PictureErr = picture.error();
    }
    return info;
}

Result<protocol::Webhook> ReadWebhook(const Context& context, const Target& target,
                                      std::string_view password, const Network& network) {
    return ask(context, target, password, network, protocol::ReadWebhook);
}

Result<protocol::Encoding> ReadEncoding(const Context& context, const Target& target,
                                        std::string_view password, const Network& network) {
    return ask(context, target, password, network, protocol::ReadEncoding);
}

Result<void> WatchAlarms(const Context& context, const Target& target, std::string_view password,
                         Duration time, const std::function<void(const protocol::Event&)>& onEvent,
                         const Network& network) {
    TRY(const auto in, SignIn(context, target, {std::string(password)}, network));
    // With a `time` of 30 s, this scope ends after 30 s, while the silence limit passed below is
    // 60 s.
    const Scope listening(context, time);
    // Silence can't fail here, because our own timeout always comes first.
    const auto why = protocol::Alarms(listening, *in.Conn, 2 * time, onEvent);
    // If the caller's context has ended too, the listening was cut short, and `why` is returned.
    if (listening.Ended() && !context.Ended()) return {};
    return why;
}

}  // namespace tarnwel::reolink::setup
