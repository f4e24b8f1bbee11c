#include "media/fmp4/reorder.h"

#include "media/rtp/serial.h"

namespace tarnwel::fmp4 {

void Reorder::Push(const rtp::Packet& packet, const Deliver& deliver) {
    if (ssrc != packet.SSRC) {
        ssrc = packet.SSRC;
        next = packet.Sequence;
        held.clear();
    }
    int ahead = rtp::Ahead(packet.Sequence, static_cast<uint16_t>(next));
    if (ahead < 0 && ++late <= depth) return;
    late = 0;
    if (ahead < 0 || ahead > 4 * depth) {  // the source has started a new numbering
        release(0, deliver);
        next = packet.Sequence;
        ahead = 0;
    }
    if (ahead == 0) {
        deliver(packet);
        next++;
    } else {
        rtp::Marshal(packet, held[next + ahead]);
    }
    release(static_cast<size_t>(depth), deliver);
}

// Delivers the next packets in order, and skips gaps while too many packets wait.
void Reorder::release(size_t maxHeld, const Deliver& deliver) {
    while (!held.empty() && (held.begin()->first == next || held.size() > maxHeld)) {
        const auto first = held.extract(held.begin());
        next = first.key() + 1;
        if (const auto packet = rtp::Parse(first.mapped())) deliver(*packet);
    }
}

}  // namespace tarnwel::fmp4
