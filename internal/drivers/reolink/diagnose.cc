#include "internal/drivers/reolink/diagnose.h"

#include <algorithm>

#include "base/wait.h"
#include "internal/drivers/reolink/protocol/live.h"

namespace tarnwel::reolink {
namespace {

using protocol::MediaKind;

constexpr size_t audioHeadSize = 12;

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
        info.Audio = media.Kind == MediaKind::Aac ? "AAC" : "ADPCM";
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
    const EndHook viewEnded((*view)->Done(), [&] { watching.Cancel(); });
    (void)Sleep(watching, time);  // if the view ends early, the count is just shorter
    (*view)->Close();
    return (*view)->Err();
}

}  // namespace

Result<VideoInfo> Watch(const Context& context, const Dialer& dial, std::string_view stream,
                        Duration time, const Logf& trace) {
    TRY(auto conn, dial(context));
    conn->Trace = trace;
    VideoInfo info{.Stream = std::string(stream)};
    info.VideoErr = watchVideo(context, std::move(conn), stream, time, info);

    const auto taken =
        WithCamera(context, dial, [&](const Context& call, auto& conn) -> Result<void> {
            TRY(const auto picture, protocol::Snapshot(call, conn));
            info.PictureBytes = picture.size();
            return {};
        });
    if (!taken) info.PictureErr = taken.error();
    return info;
}

Result<void> WatchAlarms(const Context& context, const Dialer& dial, Duration time,
                         const std::function<void(const protocol::Event&)>& onEvent) {
    TRY(const auto conn, dial(context));
    const Scope listening(context, time);
    // Silence can't fail here, because our own timeout always comes first.
    const auto why = protocol::Alarms(listening, *conn, 2 * time, onEvent);
    if (listening.Ended() && !context.Ended()) return {};
    return why;
}

}  // namespace tarnwel::reolink
