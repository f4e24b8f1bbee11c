/*
 * Collects the numbers of a live view and turns them into one line of text. Video packets are
 * counted one at a time, while the picture's size, profile and level are read from the camera's
 * own parameter sets. statsText then puts what Home asked for beside what the camera sent. The
 * missing and late packets, the audio counts and Home's losses are only read here, so the relaying
 * code has to fill them in.
 */
#include "internal/hapcam/stream_stats.h"

#include "base/cursor.h"
#include "base/text.h"
#include "media/fmp4/parameter_sets.h"
#include "media/rtp/nal.h"

namespace tarnwel::hapcam {
namespace {

// The H.265 picture types at which a decoder can start.
constexpr uint8_t firstRandomAccess = 16;
constexpr uint8_t lastRandomAccess = 23;
// The three bits above these hold the profile space and the tier: 0x21 is profile 1 in the high
// tier.
constexpr uint8_t h265ProfileBits = 0x1f;

// Empty if there is no parameter set, or only a fragment of one.
ByteView spsIn(ByteView payload) {
    const auto is = [](ByteView unit, uint8_t type) {
        return !unit.empty() && rtp::h264::TypeOf(unit[0]) == type;
    };
    if (is(payload, rtp::h264::SPS)) return payload;
    if (!is(payload, rtp::h264::Aggregation)) return {};
    // After its one-byte header, an aggregation packet holds units that each follow their own
    // 16-bit length.
    for (Cursor in(payload.subspan(1)); !in.AtEnd();) {
        const auto unit = in.Take(in.Big<uint16_t>());
        if (is(unit, rtp::h264::SPS)) return unit;
    }
    return {};
}

std::string formatText(const videoStats& video) {
    const auto keys = Format("{} key frames, ", video.h265KeyFrames);
    // A text that isn't empty ends in a comma and a space, because statsText puts the frame rate
    // right behind it.
    if (!video.picture) return video.h265KeyFrames > 0 ? "H.265 with no SPS, " + keys : "";
    const auto& [codec, width, height, profile, level] = *video.picture;
    const auto text =
        Format("{}x{} ({} profile {} level {}), ", width, height, codec, profile, level);
    return codec == std::string_view("H.265") ? text + keys : text;
}

}  // namespace

void videoStats::count(const rtp::Packet& packet, uint32_t mtu) {
    packets++;
    octets += std::ssize(packet.Payload);
    if (packet.Marker) frames++;
    // With a header of 12 bytes and an MTU of 1378, a payload of 1366 bytes still fits and one of
    // 1367 counts as oversize.
    if (mtu > 0 && rtp::HeaderSize + packet.Payload.size() > mtu) oversize++;
}

void videoStats::lookAtH264(ByteView payload) {
    if (picture) return;
    const auto unit = spsIn(payload);
    if (unit.empty()) return;
    // A set that can't be parsed leaves the picture empty, so a later packet gets another try.
    if (const auto sps = fmp4::ParseSPS(unit)) {
        picture = {"H.264", sps->Width, sps->Height, sps->Profile, sps->Level};
    }
}

void videoStats::lookAtH265(ByteView accessUnit) {
    for (const auto unit : rtp::SplitAnnexB(accessUnit)) {
        if (unit.size() < 2) continue;
        const auto type = rtp::h265::TypeOf(unit[0]);
        // One picture may be split into several such units, so the first ends the search: a key
        // picture in three slices counts once. Parameter sets come before the slices and have been
        // read by then.
        if (type >= firstRandomAccess && type <= lastRandomAccess) {
            h265KeyFrames++;
            return;
        }
        if (type != rtp::h265::SPS || picture) continue;
        if (const auto sps = fmp4::ParseHEVCSPS(unit)) {
            const auto profile = static_cast<uint8_t>(sps->PTL.front() & h265ProfileBits);
            picture = {"H.265", sps->Width, sps->Height, profile, sps->PTL.back()};
        }
    }
}

std::string statsText(const camera::Selected& selected, const viewStats& stats, MonoTime now) {
    const auto asked = selected.Video.value_or(camera::SelectedVideo());
    auto text =
        Format("Home asked for {}x{} at {} fps, {} kbit/s, MTU {}", asked.Resolution.Width,
               asked.Resolution.Height, asked.Resolution.FPS, asked.RTP.MaxBitrate, asked.RTP.MTU);
    const auto& video = stats.video;
    if (video.packets == 0) return text + "; no video from the camera";

    // The 1 avoids a division by zero or a negative time. Over 10 seconds, 2,500,000 octets give
    // 2000 kbit/s.
    const double seconds =
        now > video.first ? std::chrono::duration<double>(now - video.first).count() : 1;
    text += Format("; the camera sent {}{:.0f} fps, {:.0f} kbit/s", formatText(video),
                   static_cast<double>(video.frames) / seconds,
                   static_cast<double>(video.octets) * 8 / 1000 / seconds);
    text += Format("; {} packets missing from the camera, {} late", video.missing, video.late);
    if (video.oversize > 0) text += Format(", {} over the MTU", video.oversize);
    text += Format("; Home lost {}", stats.lostByHome);
    if (!selected.Audio) return text;
    return text + Format("; audio {} packets in, {} out at {} ms", stats.audio.in, stats.audio.out,
                         selected.Audio->PacketTime);
}

}  // namespace tarnwel::hapcam
