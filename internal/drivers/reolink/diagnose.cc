/*
 * Watches a live stream for a set time and counts what it carries, then asks for a still picture
 * over a second connection and puts both results in one line of text. The view hands its media to
 * a counter while the calling thread sleeps, and the counter is read after the view has been
 * closed. Trouble with the view or the picture is added to the text, so the call fails only when
 * the first dial does.
 */
#include "internal/drivers/reolink/diagnose.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "base/time_text.h"
#include "base/wait.h"
#include "internal/drivers/reolink/protocol/live.h"

namespace tarnwel::reolink {
namespace {

using protocol::MediaKind;

constexpr size_t audioHeadSize = 12;  // shows the sound's framing

// Counts what a stream contains.
struct content {
    void Add(const protocol::Media& media) {
        if (media.IsVideo()) {
            codec = media.Codec;
            frames++;
            keyFrames += media.Kind == MediaKind::KeyFrame ? 1 : 0;
            octets += media.Data.size();
        } else if (media.Kind == MediaKind::Info) {
            size = Format("{}x{} at {} fps", media.Width, media.Height, media.FPS);
        } else {
            audio = media.Kind == MediaKind::Aac ? "AAC" : "ADPCM";
            // The old count decides: the first packet finds 0 and goes on to fill in `audioHead`,
            // later ones are just counted.
            if (audioFrames++ > 0) return;
            const auto digits = [](uint8_t octet) { return Format("{:02x}", octet); };
            // A packet shorter than 12 bytes is shown whole, because `first` must not ask for more
            // than there is.
            audioHead = JoinTexts(media.Data.first(std::min(media.Data.size(), audioHeadSize)), " ",
                                  digits);
        }
    }

    std::string Text(Duration time) const {
        const auto text = Format("{} {}, {} frames ({} key) {} bytes in {}, audio {}", codec, size,
                                 frames, keyFrames, octets, DurationText(time), Quote(audio));
        if (audioFrames == 0) return text;
        return Format("{} ({} packets, starting {})", text, audioFrames, audioHead);
    }

private:
    std::string_view codec;
    std::string size = "0x0 at 0 fps";  // as announced
    uint64_t frames = 0, keyFrames = 0, octets = 0;
    std::string_view audio;
    uint64_t audioFrames = 0;
    std::string audioHead;
};

// Only the view's thread uses `found` until this returns. Returns why the view failed to start or
// ended early.
std::optional<Error> watch(const Context& context, protocol::ConnPtr conn, std::string_view stream,
                           Duration time, content& found) {
    const auto view = protocol::Live(context, std::move(conn), stream,
                                     [&](const protocol::Media& media) { found.Add(media); });
    if (!view) return view.error();
    Scope watching(context);
    // Declared after `watching`, so it is destroyed first and its callback can't reach a scope
    // that is gone.
    const EndHook viewEnded((*view)->Done(), [&] { watching.Cancel(); });
    (void)Sleep(watching, time);  // if the view ends early, the count is just shorter
    (*view)->Close();
    return (*view)->Err();
}

}  // namespace

Result<std::string> Watch(const Context& context, const Dialer& dial, std::string_view stream,
                          Duration time, const Logf& trace) {
    TRY(auto conn, dial(context));
    conn->Trace = trace;
    content found;
    const auto failure = watch(context, std::move(conn), stream, time, found);
    // Gives the time asked for, even if the view ended sooner.
    auto text = Format("{}: {}", stream, found.Text(time));
    if (failure) text += Format(", video error: {}", *failure);

    Bytes picture;
    // Dials again, because the first connection was handed over to the view.
    const auto taken = WithCamera(context, dial, [&](const Context&, auto& camera) -> Result<void> {
        TRY(picture, protocol::Snapshot(context, camera));
        return {};
    });
    // A failed picture leaves `picture` empty, so the line says 0 bytes and then gives the error.
    text += Format("; picture {} bytes", picture.size());
    if (!taken) text += Format(" (error: {})", taken.error());
    return text;
}

}  // namespace tarnwel::reolink
