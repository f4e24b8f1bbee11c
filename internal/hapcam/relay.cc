#include "internal/hapcam/relay.h"

#include <algorithm>

#include "internal/hapcam/core.h"

namespace tarnwel::hapcam {
namespace {

constexpr uint32_t videoSourceGap = rtp::VideoClockRate / 30;  // one picture's time
constexpr uint32_t minAudioSourceGapMs = 20;

// The floor follows the highest number at a distance. Otherwise it would seem to be ahead after the
// numbers wrap.
constexpr int maxFloorDistance = 16384;
constexpr int movedFloorDistance = 8192;

}  // namespace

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
    if (aboveFloor < 0 || step < 1) {
        counted.late++;
        if (aboveFloor < 0) return;
    } else {
        counted.missing += step - 1;
        from.highest = packet.Sequence;
        if (aboveFloor > maxFloorDistance) {
            from.floor = static_cast<uint16_t>(packet.Sequence - movedFloorDistance);
        }
        lastSequence = sequence;
        lastTimestamp = timestamp;
    }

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
    return out->sendReport(now, lastTimestamp);
}

videoStats videoRelay::stats() const {
    const MutexLock lock(mutex);
    return counted;
}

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
    packer.flush();
    const uint64_t gap =
        uint64_t{selected.SampleRate()} * std::max(selected.PacketTime, minAudioSourceGapMs) / 1000;
    current = {};
    current.ssrc = first.SSRC;
    current.firstIn = current.time.Unwrap(first.Timestamp);
    current.firstOut = counted.in == 0 ? randSSRC() : static_cast<uint32_t>(lastTimestamp + gap);
}

void audioRelay::send(ByteView payload, uint32_t timestamp) {
    const int64_t elapsed = current.time.Unwrap(timestamp) - current.firstIn;
    lastTimestamp =
        static_cast<uint32_t>(current.firstOut + elapsed * selected.SampleRate() / opusClockRate);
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

}  // namespace tarnwel::hapcam
