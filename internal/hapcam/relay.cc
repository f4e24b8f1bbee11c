/*
 * Sends a camera's video and sound to a controller as if each came from one unbroken source. Video
 * packets pass through relay, which adds the offsets that follow sets when the source's SSRC
 * changes; H.265 pictures are split into packets first. Sound goes through the packer, which calls
 * send with the regrouped payloads, and send gives them new numbers and times. Each relay's mutex
 * covers this whole path, since the offsets, the last numbers and the counters must change
 * together.
 */
#include "internal/hapcam/relay.h"

#include <algorithm>

#include "base/cursor.h"
#include "base/text.h"
#include "internal/hapcam/core.h"
#include "media/fmp4/formats.h"
#include "media/rtp/nal.h"

namespace tarnwel::hapcam {
namespace {

constexpr uint32_t videoSourceGap = rtp::VideoClockRate / 30;  // one picture's time
constexpr uint32_t minAudioSourceGapMs = 20;

// The floor follows the highest number at a distance. Otherwise it would seem to be ahead after the
// numbers wrap.
constexpr int maxFloorDistance = 16384;
constexpr int movedFloorDistance = 8192;

// The H.265 picture types at which a decoder can start.
constexpr uint8_t firstRandomAccess = 16;
constexpr uint8_t lastRandomAccess = 23;
constexpr uint8_t h265ProfileBits = 0x1f;

// Empty if there is no parameter set, or only a fragment of one.
ByteView spsIn(ByteView payload) {
    const auto is = [](ByteView unit, uint8_t type) {
        return !unit.empty() && rtp::h264::TypeOf(unit[0]) == type;
    };
    if (is(payload, rtp::h264::SPS)) return payload;
    if (!is(payload, rtp::h264::Aggregation)) return {};
    // Each unit follows its 16-bit size. One of size 0 fails the check for empty and is passed
    // over.
    for (Cursor in(payload.subspan(1)); !in.AtEnd();) {
        const auto unit = in.Take(in.Big<uint16_t>());
        if (is(unit, rtp::h264::SPS)) return unit;
    }
    return {};
}

std::string formatText(const videoStats& video) {
    const auto keys = Format("{} key frames, ", video.h265KeyFrames);
    if (!video.picture) return video.h265KeyFrames > 0 ? "H.265 with no SPS, " + keys : "";
    const auto& [codec, width, height, profile, level] = *video.picture;
    const auto text =
        Format("{}x{} ({} profile {} level {}), ", width, height, codec, profile, level);
    // A string_view compares the text; two char pointers would be compared by address.
    return codec == std::string_view("H.265") ? text + keys : text;
}

}  // namespace

void videoStats::count(const rtp::Packet& packet, uint32_t mtu) {
    packets++;
    octets += std::ssize(packet.Payload);
    if (packet.Marker) frames++;
    if (mtu > 0 && rtp::HeaderSize + packet.Payload.size() > mtu) oversize++;
}

void videoStats::lookAtH264(ByteView payload) {
    if (picture) return;
    const auto unit = spsIn(payload);
    if (unit.empty()) return;
    if (const auto sps = fmp4::ParseSPS(unit)) {
        picture = {"H.264", sps->Width, sps->Height, sps->Profile, sps->Level};
    }
}

void videoStats::lookAtH265(ByteView accessUnit) {
    for (const auto unit : rtp::SplitAnnexB(accessUnit)) {
        if (unit.size() < 2) continue;
        const auto type = rtp::h265::TypeOf(unit[0]);
        if (type >= firstRandomAccess && type <= lastRandomAccess) {
            // A key frame may consist of several such units, so the search stops at the first one
            // to count it once.
            h265KeyFrames++;
            return;
        }
        if (type != rtp::h265::SPS || picture) continue;
        if (const auto sps = fmp4::ParseHEVCSPS(unit)) {
            // The lower five bits hold the profile: 0x21 gives 1.
            const auto profile = static_cast<uint8_t>(sps->PTL.front() & h265ProfileBits);
            picture = {"H.265", sps->Width, sps->Height, profile, sps->PTL.back()};
        }
    }
}

videoRelay::videoRelay(Clock& clock, channel& out, const camera::RTP& selected,
                       sendFailures& failures)
    : clock(clock),
      selected(selected),
      failures(failures),
      out(&out),
      packetizer(rtp::Codec::H265, selected.PayloadType, out.ssrc, 0) {}

void videoRelay::relayH264(const rtp::Packet& packet) {
    const MutexLock lock(mutex);
    counted.lookAtH264(packet.Payload);
    relay(packet);
}

void videoRelay::relayH265(ByteView accessUnit, uint32_t timestamp) {
    const MutexLock lock(mutex);
    counted.lookAtH265(accessUnit);
    packetizer.Packetize(accessUnit, timestamp,
                         [this](const rtp::Packet& packet) REQUIRES(mutex) { relay(packet); });
}

videoRelay::source videoRelay::follow(const rtp::Packet& first) const {
    return {.ssrc = first.SSRC,
            .sequenceOffset = static_cast<uint16_t>(lastSequence + 1 - first.Sequence),
            .timestampOffset = current ? lastTimestamp + videoSourceGap - first.Timestamp : 0,
            .highest = static_cast<uint16_t>(first.Sequence - 1),
            .floor = first.Sequence};
}

void videoRelay::relay(const rtp::Packet& packet) {
    if (!current || current->ssrc != packet.SSRC) current = follow(packet);
    source& from = *current;
    const auto sequence = static_cast<uint16_t>(packet.Sequence + from.sequenceOffset);
    const uint32_t timestamp = packet.Timestamp + from.timestampOffset;

    const int aboveFloor = rtp::Ahead(packet.Sequence, from.floor);
    const int step = rtp::Ahead(packet.Sequence, from.highest);
    // Late or repeated packets are still sent under their own number, unless they are below the
    // floor. With 10 as the highest, 13 adds 2 to `missing`, and 11 after it counts as late
    // without lowering that.
    if (aboveFloor < 0 || step < 1) {
        counted.late++;
        if (aboveFloor < 0) return;
    } else {
        counted.missing += step - 1;
        from.highest = packet.Sequence;
        if (aboveFloor > maxFloorDistance) {
            // Example: with the floor at 100, packet 16485 is 16385 above it and moves it to 8293.
            from.floor = static_cast<uint16_t>(packet.Sequence - movedFloorDistance);
        }
        // Only a newer packet sets these. If a late one did, the next source would repeat numbers.
        lastSequence = sequence;
        lastTimestamp = timestamp;
    }

    // Must come before count(), which raises the number of packets.
    if (counted.packets == 0) counted.first = clock.Now().Mono;
    counted.count(packet, selected.MTU);
    failures.note(out->send({.Marker = packet.Marker,
                             .PayloadType = selected.PayloadType,
                             .Sequence = sequence,
                             .Timestamp = timestamp,
                             .Payload = packet.Payload}));
}

Result<void> videoRelay::report(WallTime now) {
    const MutexLock lock(mutex);
    // Read once, because came() may change it at any time without the lock. The offset turns the
    // camera's time into the controller's.
    const uint32_t latest = newest;
    if (latest != 0 && current) return out->sendReport(now, latest + current->timestampOffset);
    return out->sendReport(now, lastTimestamp);
}

videoStats videoRelay::stats() const {
    const MutexLock lock(mutex);
    return counted;
}

// The packer calls back during push or flush, when the mutex is held already, so send must not
// lock it.
audioRelay::audioRelay(channel& out, const camera::SelectedAudio& selected, sendFailures& failures)
    : selected(selected),
      failures(failures),
      out(&out),
      packer(std::chrono::milliseconds(selected.PacketTime),
             [this](ByteView payload, uint32_t timestamp)
                 NO_THREAD_SAFETY_ANALYSIS { send(payload, timestamp); }) {}

void audioRelay::relay(const rtp::Packet& packet) {
    const MutexLock lock(mutex);
    if (counted.in == 0 || current.ssrc != packet.SSRC) follow(packet);
    counted.in++;
    packer.push(packet.Payload, packet.Timestamp);
}

void audioRelay::follow(const rtp::Packet& first) {
    // Must come first: what is left of the old source is sent with that source's times, and sets
    // the lastTimestamp from which the new one goes on.
    packer.flush();
    // At 16000 Hz and 60 ms the gap is 960 ticks.
    const uint64_t gap =
        uint64_t{selected.SampleRate()} * std::max(selected.PacketTime, minAudioSourceGapMs) / 1000;
    current = {};
    current.ssrc = first.SSRC;
    current.firstIn = current.time.Unwrap(first.Timestamp);
    current.firstOut = counted.in == 0 ? randSSRC() : static_cast<uint32_t>(lastTimestamp + gap);
}

void audioRelay::send(ByteView payload, uint32_t timestamp) {
    // Counts from the source's first packet each time, so that rounding errors don't add up. 2880
    // ticks at 48 kHz become 960 at 16 kHz.
    const int64_t elapsed = current.time.Unwrap(timestamp) - current.firstIn;
    lastTimestamp =
        static_cast<uint32_t>(current.firstOut + elapsed * selected.SampleRate() / opusClockRate);
    // The first packet has the number 1. The count includes packets that failed to send.
    failures.note(out->send({.PayloadType = selected.RTP.PayloadType,
                             .Sequence = static_cast<uint16_t>(++counted.out),
                             .Timestamp = lastTimestamp,
                             .Payload = payload}));
}

Result<void> audioRelay::report(WallTime now) {
    const MutexLock lock(mutex);
    return out->sendReport(now, lastTimestamp);
}

audioStats audioRelay::stats() const {
    const MutexLock lock(mutex);
    return counted;
}

std::string statsText(const camera::Selected& selected, const videoStats& video,
                      const audioStats& audio, int32_t lostByHome, MonoTime now) {
    const auto asked = selected.Video.value_or(camera::SelectedVideo());
    auto text =
        Format("Home asked for {}x{} at {} fps, {} kbit/s, MTU {}", asked.Resolution.Width,
               asked.Resolution.Height, asked.Resolution.FPS, asked.RTP.MaxBitrate, asked.RTP.MTU);
    if (video.packets == 0) return text + "; no video from the camera";

    // 1 if no time has passed, to avoid dividing by 0. Otherwise 300 frames in 10 s give 30 fps.
    const double seconds =
        now > video.first ? std::chrono::duration<double>(now - video.first).count() : 1;
    text += Format("; the camera sent {}{:.0f} fps, {:.0f} kbit/s", formatText(video),
                   static_cast<double>(video.frames) / seconds,
                   static_cast<double>(video.octets) * 8 / 1000 / seconds);
    text += Format("; {} packets missing from the camera, {} late", video.missing, video.late);
    if (video.oversize > 0) text += Format(", {} over the MTU", video.oversize);
    text += Format("; Home lost {}", lostByHome);
    if (!selected.Audio) return text;
    return text + Format("; audio {} packets in, {} out at {} ms", audio.in, audio.out,
                         selected.Audio->PacketTime);
}

}  // namespace tarnwel::hapcam
