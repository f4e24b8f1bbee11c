/*
 * Turns received video into access units, that is, pictures as lists of NAL units. For H.264,
 * Reorder hands packets on through its callback and holds back those that arrive early.
 * Depacketizer relies on that order: a jump in the sequence numbers discards the fragments
 * collected so far. Single, aggregated and fragmented payloads all end in add, which keeps the
 * limits and the newest parameter sets, and finish hands the picture over. HEVCFrames needs no
 * packets and splits a picture that comes whole.
 */
#include "media/fmp4/access_unit.h"

#include <utility>

#include "base/cursor.h"
#include "media/rtp/nal.h"
#include "media/rtp/packet.h"

namespace tarnwel::fmp4 {
namespace {

constexpr int32_t maxWait = rtp::VideoClockRate;
// The source has started a new numbering if so many packets in a row are late, or if one is so far
// ahead.
constexpr int maxLate = 64;
constexpr int maxAhead = 2 * Reorder::MaxHeld;

}  // namespace

void Reorder::Push(const rtp::Packet& packet, const Deliver& deliver) {
    if (ssrc != packet.SSRC) {
        ssrc = packet.SSRC;
        next = packet.Sequence;
        held.clear();
    }
    int ahead = rtp::Ahead(packet.Sequence, static_cast<uint16_t>(next));
    // Behind `next` are duplicates and packets already given up. A run of 64 is dropped; the 65th
    // falls through and restarts the numbering at itself.
    if (ahead < 0 && ++late <= maxLate) return;
    late = 0;
    // With `next` at 2, number 4099 is 4097 ahead and over the limit of 4096, so what is held goes
    // out first and counting goes on from 4099.
    if (ahead < 0 || ahead > maxAhead) {
        while (!held.empty()) releaseFirst(deliver);
        next = packet.Sequence;
        ahead = 0;
    }
    if (ahead == 0) {
        deliver(packet);
        next++;
    } else {
        // The keys extend the 16-bit numbers: after 65535 `next` is 65536, so packet 1 is held as
        // 65537 and sorts behind packet 0. A duplicate overwrites the same entry.
        auto& added = held[next + ahead];
        added.time = packet.Timestamp;
        rtp::Marshal(packet, added.octets);
    }
    while (!held.empty() && (held.begin()->first == next || isFull())) releaseFirst(deliver);
}

bool Reorder::isFull() const {
    // Needs at least one packet in `held`, which Push checks first.
    return held.size() > MaxHeld ||
           rtp::Ahead(held.rbegin()->second.time, held.begin()->second.time) > maxWait;
}

void Reorder::releaseFirst(const Deliver& deliver) {
    const auto first = held.extract(held.begin());
    // Going on behind the first held number gives up the gap before it.
    next = first.key() + 1;
    if (const auto packet = rtp::Parse(first.mapped().octets)) deliver(*packet);
}

namespace h264 = rtp::h264;
namespace h265 = rtp::h265;

std::optional<AccessUnit> Depacketizer::Push(const rtp::Packet& packet) {
    std::optional<AccessUnit> finished;
    if (packet.Timestamp != current.Time) finished = finish();
    if (packet.Sequence != nextSequence) partial = Bytes();
    nextSequence = static_cast<uint16_t>(packet.Sequence + 1);
    current.Time = packet.Timestamp;
    if (packet.Payload.empty()) return finished;

    const auto type = h264::TypeOf(packet.Payload[0]);
    if (type == h264::Aggregation) {
        addAggregate(packet.Payload);
    } else if (type == h264::Fragment) {
        addFragment(packet.Payload);
    } else if (type != 0 && type < h264::Aggregation) {
        add(Copy(packet.Payload));
    }
    if (packet.Marker && !finished) return finish();
    return finished;
}

void Depacketizer::addAggregate(ByteView payload) {
    for (Cursor in(payload.subspan(1));;) {
        const auto nal = in.Take(in.Big<uint16_t>());
        // An entry of no length ends the loop too, so add can read the type from nal[0].
        if (nal.empty()) return;
        add(Copy(nal));
    }
}

void Depacketizer::addFragment(ByteView payload) {
    constexpr uint8_t importanceBits = 0xe0;
    if (payload.size() < 2) return;
    if ((payload[1] & rtp::FirstFragmentBit) != 0) {
        // Rebuilds the header of the unit: 0x7c and 0x85 give 0x60 | 5, that is 0x65.
        partial = {static_cast<uint8_t>((payload[0] & importanceBits) | h264::TypeOf(payload[1]))};
    }
    if (partial.size() + payload.size() - 2 > MaxUnitSize) partial = Bytes();
    if (partial.empty()) return;
    Append(partial, payload.subspan(2));
    if ((payload[1] & rtp::LastFragmentBit) == 0) return;
    partial.shrink_to_fit();  // units are kept for seconds, so this saves memory
    add(std::exchange(partial, {}));
}

void Depacketizer::add(Bytes nal) {
    const auto type = h264::TypeOf(nal[0]);
    if (type == h264::Delimiter) return;
    // Comes before the parameter sets are stored, so one that is left out isn't remembered either.
    if (size + nal.size() > MaxUnitSize || current.NALs.size() == MaxNALs) return;
    if (type == h264::IDR) current.Key = true;
    if (type == h264::SPS) SPS = nal;
    if (type == h264::PPS) PPS = nal;
    size += nal.size();
    current.NALs.push_back(std::move(nal));
}

std::optional<AccessUnit> Depacketizer::finish() {
    if (current.NALs.empty()) return std::nullopt;
    size = 0;
    // The time stays, so later packets with the same time don't look like a new picture.
    return std::exchange(current, {current.Time, {}, false});
}

AccessUnit HEVCFrames::Unit(ByteView picture, uint32_t time) {
    constexpr uint8_t firstIRAP = 16, lastIRAP = 23;  // a decoder can begin at these
    AccessUnit unit{time, {}, false};
    for (const auto nal : rtp::SplitAnnexB(picture)) {
        // Octets before the first start code are not a NAL unit.
        if (nal.size() < 2 || nal.data() == picture.data()) continue;
        switch (const auto type = h265::TypeOf(nal[0])) {
            case h265::VPS: VPS = Copy(nal); break;
            case h265::SPS: SPS = Copy(nal); break;
            case h265::PPS: PPS = Copy(nal); break;
            case h265::Delimiter: break;
            default:
                unit.NALs.push_back(Copy(nal));
                if (type >= firstIRAP && type <= lastIRAP) unit.Key = true;
        }
    }
    return unit;
}

}  // namespace tarnwel::fmp4
