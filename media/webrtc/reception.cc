/*
 * Records which packets arrive and turns that into feedback for the sender. A reception follows
 * one stream: Arrived tells new packets from repeated ones and notes the gaps, from which
 * TakeMissing makes requests and TakeReport makes loss statistics. An arrivals object follows the
 * transport-wide numbers, and TakeFeedback reports them in batches and forgets them. Neither reads
 * a clock: the caller passes the time and comes back when Due says so.
 */
#include "media/webrtc/reception.h"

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
constexpr int maxJump = 3000;           // beyond it the sender has started a new numbering
constexpr uint32_t delayRate = 65536;

constexpr Duration feedbackInterval = 100ms;
constexpr int64_t maxFeedbackPackets = 400;
constexpr Duration referenceStep = 64ms;
constexpr Duration deltaStep = 250us;

}  // namespace

// Whole seconds and the rest are converted apart, since nanoseconds times clockRate would overflow
// 64 bits for long durations. 1.5 s at 90000 Hz gives 90000 + 45000 = 135000.
uint32_t ticksOf(Duration time, uint32_t clockRate) {
    const auto seconds = static_cast<uint64_t>(time / 1s);
    const auto nanoseconds = static_cast<uint64_t>((time % 1s).count());
    return static_cast<uint32_t>(seconds * clockRate + nanoseconds * clockRate / 1'000'000'000);
}

// Places the 16-bit number relative to the highest one so far. After 65533, number 2 is 5 ahead:
// highest becomes 65538 and the four between are gaps. A number behind the highest either fills a
// gap or is a repeat.
bool reception::Arrived(const rtp::Packet& packet, bool resent, MonoTime now) {
    const int ahead = highest ? rtp::Ahead(packet.Sequence, static_cast<uint16_t>(*highest)) : 0;
    if (!highest || std::abs(ahead) > maxJump) {
        // A resent packet belongs to an older numbering, so it can't begin one.
        if (resent) return false;
        missing.clear();
        seen.reset();
        highest = packet.Sequence;
        expected++;
    } else if (ahead > 0) {
        advanceTo(*highest + ahead, now);
    } else if (seen[packet.Sequence % seen.size()]) {
        return false;
    } else {
        missing.erase(*highest + ahead);
    }
    // 4096 divides 65536, so a wrapped number finds the same slot as its unwrapped form in
    // advanceTo. It also exceeds maxJump, so numbers within reach don't share a slot.
    seen[packet.Sequence % seen.size()] = true;
    received++;
    // A resent packet's delay includes the wait for the request and would distort the jitter.
    if (ahead > 0 && !resent) measureJitter(packet.Timestamp, now);
    return true;
}

void reception::advanceTo(int64_t number, MonoTime now) {
    for (auto lost = *highest + 1; lost < number; lost++) {
        // Clears what the number 4096 before it may have left in the slot.
        seen[static_cast<size_t>(lost) % seen.size()] = false;
        if (!asksAgain) continue;
        missing[lost] = {now + reorderingTime};
        // When the list is full the oldest gap goes, as its packet is the least likely to be of
        // use still.
        if (missing.size() > maxMissing) missing.erase(missing.begin());
        due = std::min(due, now + reorderingTime);
    }
    expected += number - *highest;
    highest = number;
}

void reception::measureJitter(uint32_t timestamp, MonoTime now) {
    // The two clocks have different origins, but that offset cancels out when two transit times
    // are subtracted. With jitter 0, a change of 160 ticks raises it to 10.
    const uint32_t took = ticksOf(now.time_since_epoch(), clockRate) - timestamp;
    if (transit)
        jitter += (std::abs(static_cast<double>(rtp::Ahead(took, *transit))) - jitter) / 16;
    transit = took;
}

void reception::SenderReported(uint64_t ntpTime, MonoTime now) {
    senderReport = static_cast<uint32_t>(ntpTime >> 16);
    senderReportAt = now;
}

// A gap noted at time t is asked for at t + 10 ms, then every 100 ms up to the tenth time at t +
// 910 ms, and dropped at t + 1010 ms, if the calls come on time.
std::vector<uint16_t> reception::TakeMissing(MonoTime now) {
    if (now < due) return {};
    std::erase_if(missing, [&](const auto& one) {
        return one.second.asked == maxAsks && now >= one.second.askAt;
    });
    std::vector<uint16_t> numbers;
    due = MonoTime::max();
    for (auto& [number, one] : missing) {
        if (now >= one.askAt && numbers.size() < maxAskedAtOnce) {
            numbers.push_back(static_cast<uint16_t>(number));
            one = {now + askInterval, one.asked + 1};
        }
        // Gaps beyond maxAskedAtOnce keep their past askAt, so the next call is due at once.
        due = std::min(due, one.askAt);
    }
    return numbers;
}

rtp::ReceptionReport reception::TakeReport(uint32_t ssrc, MonoTime now) {
    const auto wanted = expected - std::exchange(expectedAtReport, expected);
    const auto lost = wanted - (received - std::exchange(receivedAtReport, received));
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
    // Numbers below next were already reported, and emplace keeps the first time of a repeated
    // one.
    if (!next || unwrapped >= *next) times.emplace(unwrapped, now);
}

MonoTime arrivals::Due() const {
    if (times.empty()) return MonoTime::max();
    const auto first = times.begin()->second;
    return std::ssize(times) >= maxFeedbackPackets / 2 ? first : first + feedbackInterval;
}

// Needs at least one recorded arrival. What lies 400 or more numbers past the first stays for the
// next feedback.
rtp::TransportFeedback arrivals::TakeFeedback() {
    const auto [earliest, earliestTime] = *times.begin();
    // It begins where the last one ended, so that losses between the two are reported too.
    const auto first = next && earliest - *next < maxFeedbackPackets ? *next : earliest;
    const auto reference = earliestTime.time_since_epoch() / referenceStep;
    rtp::TransportFeedback feedback{.First = static_cast<uint16_t>(first),
                                    .ReferenceTime = static_cast<uint32_t>(reference),
                                    .Number = sent++};
    MonoTime told(reference * referenceStep);
    while (!times.empty() && times.begin()->first - first < maxFeedbackPackets) {
        const auto [number, time] = *times.begin();
        // Measured from the time the sender will compute, not from the real one, so rounding
        // errors don't add up. It is negative when a higher number arrived earlier.
        const auto delta = std::clamp<int64_t>((time - told) / deltaStep, INT16_MIN, INT16_MAX);
        told += delta * deltaStep;
        // Growing the list leaves empty entries for the numbers that didn't arrive.
        feedback.Deltas.resize(static_cast<size_t>(number - first));
        feedback.Deltas.emplace_back(static_cast<int16_t>(delta));
        next = number + 1;
        times.erase(times.begin());
    }
    return feedback;
}

}  // namespace tarnwel::webrtc
