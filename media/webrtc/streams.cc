/*
 * Sends and receives the encrypted media of one connection, with the control packets that go with
 * it. Send encrypts a packet and, if its codec allows, keeps it for a later Nack. Receive decrypts
 * a datagram and passes control packets to takeControl; a media packet goes through the
 * transport-wide log, the unwrapping of resends and the reception state of its SSRC, which drops
 * duplicates and notes gaps. Gaps, arrival times and statistics are sent only by Tick. The owner
 * must therefore call Tick when Due says, and ask Due again after Receive, since a new gap can
 * bring it forward.
 */
#include "media/webrtc/streams.h"

#include <algorithm>
#include <cmath>

namespace tarnwel::webrtc {
namespace {

using namespace std::chrono_literals;

constexpr Duration reorderingTime = 10ms;  // the packet may only be out of order
constexpr Duration askInterval = 100ms;
constexpr int maxAsks = 10;
constexpr size_t maxMissing = 512;
constexpr size_t maxAskedAtOnce = 200;  // they always fit into one datagram
// Must stay below the 4096 bits of `seen`, or a late packet would be checked against the bit of a
// newer number.
constexpr int maxJump = 3000;           // beyond it the sender has started a new numbering
constexpr uint32_t delayRate = 65536;

constexpr Duration feedbackInterval = 100ms;
constexpr int64_t maxFeedbackPackets = 400;
constexpr Duration referenceStep = 64ms;
constexpr Duration deltaStep = 250us;

constexpr Duration reportInterval = 1s;
constexpr Duration minResendInterval = 20ms;  // for the same packet
constexpr size_t historySize = 1024;          // two seconds of 5 Mbit/s
// A receiver report has one entry per track heard lately, and RTCP's five-bit count allows no more
// than 31.
constexpr size_t maxTracks = 16;
constexpr size_t maxSources = 256;
constexpr size_t rtpSourceOffset = 8;
constexpr size_t rtcpSourceOffset = 4;

// Converts a duration to the steps of an RTP clock; wraps.
uint32_t ticksOf(Duration time, uint32_t clockRate) {
    // Seconds and the rest are multiplied apart, because nanoseconds times 90000 would overflow 64
    // bits after about 57 hours. 1.5 s at 90000 Hz gives 90000 + 45000 = 135000.
    const auto seconds = static_cast<uint64_t>(time / 1s);
    const auto nanoseconds = static_cast<uint64_t>((time % 1s).count());
    return static_cast<uint32_t>(seconds * clockRate + nanoseconds * clockRate / 1'000'000'000);
}

}  // namespace

// Tells four cases apart by the distance from the highest number: a start or restart of the
// numbering, an advance, a duplicate, and a late packet that fills a gap. `expected` grows with
// the highest number and `received` with each accepted packet, so their difference is the loss.
bool reception::Arrived(const rtp::Packet& packet, bool resent, MonoTime now) {
    const int ahead = highest ? rtp::Ahead(packet.Sequence, static_cast<uint16_t>(*highest)) : 0;
    if (!highest || std::abs(ahead) > maxJump) {
        // A resent packet has an old number, so it may not begin a numbering or wipe the present
        // one.
        if (resent) return false;
        missing.clear();
        seen.reset();
        highest = packet.Sequence;
        expected++;
    } else if (ahead > 0) {
        // With highest 65535 and packet 2, ahead is 3 and highest becomes 65538, so the keys of
        // `missing` stay in order across the wrap.
        advanceTo(*highest + ahead, now);
    } else if (seen[packet.Sequence % seen.size()]) {
        return false;
    } else {
        missing.erase(*highest + ahead);
    }
    seen[packet.Sequence % seen.size()] = true;
    received++;
    if (ahead > 0 && !resent) measureJitter(packet.Timestamp, now);
    return true;
}

// Clears the bits of the skipped numbers, which may still be set from 4096 numbers before, and
// records the gaps if the stream asks again. The bit of `number` itself is left to Arrived.
void reception::advanceTo(int64_t number, MonoTime now) {
    for (auto lost = *highest + 1; lost < number; lost++) {
        seen[static_cast<size_t>(lost) % seen.size()] = false;
        if (!asksAgain) continue;
        missing[lost] = {now + reorderingTime};
        // The keys are ordered, so this gives up the oldest gap.
        if (missing.size() > maxMissing) missing.erase(missing.begin());
        due = std::min(due, now + reorderingTime);
    }
    expected += number - *highest;
    highest = number;
}

void reception::measureJitter(uint32_t timestamp, MonoTime now) {
    // The two clocks differ by an unknown offset, which cancels when two values of `took` are
    // subtracted. At 90000 Hz, a change of 10 ms is 900 steps and moves the jitter by (900 -
    // jitter) / 16.
    const uint32_t took = ticksOf(now.time_since_epoch(), clockRate) - timestamp;
    if (transit)
        jitter += (std::abs(static_cast<double>(rtp::Ahead(took, *transit))) - jitter) / 16;
    transit = took;
}

void reception::SenderReported(uint64_t ntpTime, MonoTime now) {
    // The middle 32 bits: 16 of seconds and 16 of fraction, the form in which a reception report
    // returns them.
    senderReport = static_cast<uint32_t>(ntpTime >> 16);
    senderReportAt = now;
}

// If called on time, a gap found at 0 ms is asked for at 10, 110 and so on up to 910 ms, and
// dropped at 1010 ms. `due` can be too early, because a packet that fills a gap doesn't move it;
// the call then returns nothing and computes it anew.
std::vector<uint16_t> reception::TakeMissing(MonoTime now) {
    if (now < due) return {};
    std::erase_if(missing, [&](const auto& one) {
        return one.second.asked == maxAsks && now >= one.second.askAt;
    });
    std::vector<uint16_t> numbers;
    due = MonoTime::max();
    for (auto& [number, one] : missing) {
        // Gaps beyond the limit keep their past askAt, so `due` stays in the past and the next
        // call takes them.
        if (now >= one.askAt && numbers.size() < maxAskedAtOnce) {
            numbers.push_back(static_cast<uint16_t>(number));
            one = {now + askInterval, one.asked + 1};
        }
        due = std::min(due, one.askAt);
    }
    return numbers;
}

rtp::ReceptionReport reception::TakeReport(uint32_t ssrc, MonoTime now) {
    // Swapping in the present counts starts a new interval, so each call must end up in a report.
    const auto wanted = expected - std::exchange(expectedAtReport, expected);
    const auto lost = wanted - (received - std::exchange(receivedAtReport, received));
    // With 100 wanted and 75 received, the fraction is 25 * 256 / 100 = 64; a total loss would
    // give 256, hence the cap. Late packets can make `lost` negative, and when it is positive
    // `wanted` can't be 0.
    return {
        .Media = ssrc,
        .FractionLost =
            static_cast<uint8_t>(lost > 0 ? std::min<int64_t>(lost * 256 / wanted, UINT8_MAX) : 0),
        .TotalLost = static_cast<int32_t>(expected - received),
        .HighestSequence = static_cast<uint32_t>(highest.value_or(0)),
        .Jitter = static_cast<uint32_t>(jitter),
        .LastSenderReport = senderReport,
        .Delay = senderReport == 0 ? 0 : ticksOf(now - senderReportAt, delayRate),
    };
}

void arrivals::Arrived(uint16_t number, MonoTime now) {
    const auto unwrapped = numbers.Unwrap(number);
    // Numbers below `next` were already reported, as arrived or as lost. For a duplicate, emplace
    // keeps the first time.
    if (!next || unwrapped >= *next) times.emplace(unwrapped, now);
}

MonoTime arrivals::Due() const {
    if (times.empty()) return MonoTime::max();
    const auto first = times.begin()->second;
    // 200 waiting arrivals make it due at once, without the 100 ms.
    return std::ssize(times) >= maxFeedbackPackets / 2 ? first : first + feedbackInterval;
}

// `times` must not be empty. Each call removes at least the earliest number, which is what lets
// the loop in Tick end; numbers 400 or more past the first wait for the next call.
rtp::TransportFeedback arrivals::TakeFeedback() {
    const auto [earliest, earliestTime] = *times.begin();
    // It begins where the last one ended, so that losses between the two are reported too.
    const auto first = next && earliest - *next < maxFeedbackPackets ? *next : earliest;
    // Rounded down, so the first delta isn't negative: an arrival at 100 ms gives reference 1, and
    // 36 ms or 144 steps remain.
    const auto reference = earliestTime.time_since_epoch() / referenceStep;
    rtp::TransportFeedback feedback{.First = static_cast<uint16_t>(first),
                                    .ReferenceTime = static_cast<uint32_t>(reference),
                                    .Number = sent++};
    MonoTime told(reference * referenceStep);
    while (!times.empty() && times.begin()->first - first < maxFeedbackPackets) {
        const auto [number, time] = *times.begin();
        // Measured from the time as the peer will compute it, so rounding errors don't add up. It
        // is negative when a higher number arrived earlier.
        const auto delta = std::clamp<int64_t>((time - told) / deltaStep, INT16_MIN, INT16_MAX);
        told += delta * deltaStep;
        // Leaves an empty place for each number that hasn't arrived.
        feedback.Deltas.resize(static_cast<size_t>(number - first));
        feedback.Deltas.emplace_back(static_cast<int16_t>(delta));
        next = number + 1;
        times.erase(times.begin());
    }
    return feedback;
}

// `clock` is kept by reference too, so it must live as long. Receiver reports and feedback carry
// the audio SSRC, even those about video.
streams::streams(const Clock& clock, const identity& own, const terms& agreed,
                 dtls::Protection protection, std::function<void(ByteView)> send)
    : clock(clock),
      own(own),
      reporter(own.SSRC(Kind::Audio)),
      agreed(agreed),
      protection(std::move(protection)),
      send(std::move(send)),
      nextReport(clock.Now().Mono + reportInterval) {}

Result<void> streams::Send(Kind kind, rtp::Packet packet) {
    const auto found = agreed.sending.find(kind);
    if (found == agreed.sending.end()) return ErrNotConnected;
    const auto& codec = found->second;
    packet.PayloadType = codec.PayloadType;
    packet.SSRC = own.SSRC(kind);
    packet.Extensions = {};  // their ids were agreed with another peer
    rtp::Marshal(packet, buffer);
    TRY(protection.Sender.Protect(buffer));
    send(buffer);

    // Reached only once the packet is encrypted and sent, so a failure above changes no
    // statistics.
    auto& stream = sent[kind];
    stream.clockRate = codec.ClockRate;
    stream.packets++;
    stream.octets += static_cast<uint32_t>(packet.Payload.size());
    // Packets of one frame share a timestamp, and sendReports needs the time of the first. The
    // test for 1 covers a stream that starts at timestamp 0, the default.
    if (stream.packets == 1 || packet.Timestamp != stream.timestamp) {
        stream.timestamp = packet.Timestamp;
        stream.sentAt = clock.Now().Mono;
    }
    if (codec.HasFeedback("nack")) {
        stream.history.resize(historySize);
        auto& kept = stream.history[packet.Sequence % historySize];
        kept.sequence = packet.Sequence;
        kept.octets = buffer;
        // Otherwise the wait set for the slot's former packet would hold this one back.
        kept.resendFrom = {};
    }
    return {};
}

void streams::resend(outgoing& stream, const std::vector<uint16_t>& missing) {
    if (stream.history.empty()) return;
    const auto now = clock.Now().Mono;
    for (const auto sequence : missing) {
        auto& kept = stream.history[sequence % historySize];
        // Packet 1030 replaces packet 6 in slot 6, so the number has to be compared. An unused
        // slot has number 0, which only the test for octets tells from a real packet 0.
        if (kept.octets.empty() || kept.sequence != sequence || now < kept.resendFrom) continue;
        kept.resendFrom = now + minResendInterval;
        send(kept.octets);
    }
}

Result<ByteView> streams::unprotect(std::span<uint8_t> datagram, bool control) {
    if (datagram.size() < rtp::HeaderSize) return srtp::ErrRefused;
    const auto ssrc =
        ReadBig<uint32_t>(datagram.subspan(control ? rtcpSourceOffset : rtpSourceOffset));
    // When the set is full, known sources still get through. Only a datagram that decrypts takes
    // up a place.
    if (sources.size() == maxSources && !sources.contains(ssrc)) return srtp::ErrRefused;
    auto plain = control ? protection.Receiver.UnprotectRTCP(datagram)
                         : protection.Receiver.Unprotect(datagram);
    if (plain) sources.insert(ssrc);
    return plain;
}

std::optional<delivery> streams::Receive(std::span<uint8_t> datagram) {
    const bool control = rtp::IsRTCP(datagram);
    const auto plain = unprotect(datagram, control);
    if (!plain) return std::nullopt;
    if (!control) {
        const auto packet = rtp::Parse(*plain);
        return packet ? takePacket(*packet) : std::nullopt;
    }
    if (const auto packets = rtp::ParseRTCP(*plain)) {
        for (const auto& packet : *packets) takeControl(packet);
    }
    return std::nullopt;
}

std::optional<delivery> streams::takePacket(rtp::Packet packet) {
    const auto now = clock.Now().Mono;
    // Logged before the packet is judged, so that padding, resends and unknown payload types are
    // reported as arrived too. An id of 0 means that the extension isn't in use.
    if (agreed.transportSequenceID != 0) {
        const auto number = packet.Extension(agreed.transportSequenceID);
        if (number.size() >= sizeof(uint16_t))
            transportWide.Arrived(ReadBig<uint16_t>(number), now);
    }
    auto type = agreed.receiving.find(packet.PayloadType);
    if (type == agreed.receiving.end()) return std::nullopt;
    const auto resends = type->second.resends;
    if (resends) {
        type = agreed.receiving.find(*resends);
        if (type == agreed.receiving.end() || !unwrap(packet, *resends)) return std::nullopt;
    }
    const auto& payload = type->second;

    auto found = received.find(packet.SSRC);
    const bool first = found == received.end();
    if (first) {
        // Only an original packet opens a track; `agreed.repairs` may name a stream that hasn't
        // been heard yet.
        if (resends) return std::nullopt;
        if (received.size() == maxTracks) {
            // The track silent for longest makes room and loses its state. If it returns, its
            // packet is marked as first again.
            received.erase(std::ranges::min_element(
                received, {}, [](const auto& one) { return one.second.heard; }));
        }
        const reception state(payload.codec.ClockRate, payload.codec.HasFeedback("nack"));
        found = received.emplace(packet.SSRC, incoming{payload, state}).first;
    }
    found->second.heard = now;
    lastSource = packet.SSRC;
    if (!found->second.state.Arrived(packet, resends.has_value(), now)) return std::nullopt;
    return delivery{{payload.kind, packet.SSRC, payload.codec.Name}, first, packet};
}

// RFC 4588: a resent packet has its own SSRC, payload type and numbers, and its payload begins with
// the original's number. If the description doesn't say which stream it repairs, we take the latest
// stream with that payload type.
bool streams::unwrap(rtp::Packet& packet, uint8_t originalType) const {
    // Padding, to measure the bandwidth.
    if (packet.Payload.size() < sizeof(uint16_t)) return false;
    packet.Sequence = ReadBig<uint16_t>(packet.Payload);
    packet.Payload = packet.Payload.subspan(sizeof(uint16_t));
    packet.PayloadType = originalType;
    if (const auto told = agreed.repairs.find(packet.SSRC); told != agreed.repairs.end()) {
        packet.SSRC = told->second;
        return true;
    }
    std::optional<MonoTime> latest;
    for (const auto& [ssrc, stream] : received) {
        // An empty optional is less than any time, so the first match is always taken.
        if (stream.payload.codec.PayloadType == originalType && stream.heard > latest) {
            latest = stream.heard;
            packet.SSRC = ssrc;
        }
    }
    return latest.has_value();
}

void streams::takeControl(const rtp::Control& control) {
    const auto video = own.SSRC(Kind::Video);
    if (const auto* report = std::get_if<rtp::SenderReport>(&control)) {
        if (const auto found = received.find(report->Sender); found != received.end()) {
            found->second.state.SenderReported(report->NTPTime, clock.Now().Mono);
        }
    } else if (const auto* nack = std::get_if<rtp::Nack>(&control)) {
        for (auto& [kind, stream] : sent) {
            if (own.SSRC(kind) == nack->Media) resend(stream, nack->Missing);
        }
    } else if (const auto* loss = std::get_if<rtp::PictureLoss>(&control)) {
        if (loss->Media == video) keyFramesRequested++;
    } else if (const auto* request = std::get_if<rtp::FullIntraRequest>(&control)) {
        if (request->Media == video) keyFramesRequested++;
    }
}

void streams::RequestKeyFrame() {
    for (auto& [ssrc, stream] : received) {
        if (stream.payload.kind != Kind::Video) continue;
        const auto& codec = stream.payload.codec;
        // Picture loss is also the choice when the codec lists neither. The counter lets the peer
        // tell a new full request from a repeated one.
        if (codec.HasFeedback("ccm fir") && !codec.HasFeedback("nack pli")) {
            sendFeedback(rtp::FullIntraRequest{reporter, ssrc, stream.intraRequests++});
        } else {
            sendFeedback(rtp::PictureLoss{reporter, ssrc});
        }
    }
}

// Every RTCP datagram begins with a report and a name (RFC 3550, section 6.1).
Bytes streams::compound(const rtp::Control& report, uint32_t sender) const {
    Bytes datagram;
    rtp::AppendRTCP(datagram, report);
    rtp::AppendCNAME(datagram, sender, own.cname);
    return datagram;
}

void streams::sendFeedback(const rtp::Control& feedback) {
    auto datagram = compound(rtp::ReceiverReport{reporter}, reporter);
    rtp::AppendRTCP(datagram, feedback);
    sendControl(std::move(datagram));
}

void streams::sendControl(Bytes datagram) {
    // If encryption fails, the datagram is dropped and the caller isn't told.
    if (protection.Sender.ProtectRTCP(datagram)) send(datagram);
}

void streams::sendReports(const Moment& now) {
    for (const auto& [kind, stream] : sent) {
        // The RTP time must belong to the same moment as the wall time, so it is carried on from
        // the last frame: 9000 sent 0.5 s ago at 90000 Hz gives 54000.
        const uint32_t time =
            stream.timestamp + ticksOf(now.Mono - stream.sentAt, stream.clockRate);
        const rtp::SenderReport report{own.SSRC(kind), rtp::NTPTime(now.Wall), time, stream.packets,
                                       stream.octets};
        sendControl(compound(report, report.Sender));
    }
    rtp::ReceiverReport report{reporter};
    for (auto& [ssrc, stream] : received) {
        // A skipped stream keeps its counts, so its next report covers the silence as well.
        if (now.Mono - stream.heard > 2 * reportInterval) continue;
        report.Reports.push_back(stream.state.TakeReport(ssrc, now.Mono));
    }
    if (!report.Reports.empty()) sendControl(compound(report, reporter));
}

void streams::Tick() {
    const auto now = clock.Now();
    for (auto& [ssrc, stream] : received) {
        auto missing = stream.state.TakeMissing(now.Mono);
        if (!missing.empty()) sendFeedback(rtp::Nack{reporter, ssrc, std::move(missing)});
    }
    while (now.Mono >= transportWide.Due()) {
        auto feedback = transportWide.TakeFeedback();
        feedback.Sender = reporter;
        feedback.Media = lastSource;
        auto datagram = compound(rtp::ReceiverReport{reporter}, reporter);
        rtp::AppendTransportFeedback(datagram, feedback);
        sendControl(std::move(datagram));
    }
    if (now.Mono >= nextReport) {
        // Counted from now, so a late Tick isn't followed by a burst of overdue reports.
        nextReport = now.Mono + reportInterval;
        sendReports(now);
    }
}

MonoTime streams::Due() const {
    auto due = std::min(nextReport, transportWide.Due());
    for (const auto& [ssrc, stream] : received) due = std::min(due, stream.state.Due());
    return due;
}

}  // namespace tarnwel::webrtc
