#pragma once

#include <bitset>
#include <map>
#include <optional>
#include <vector>

#include "media/rtp/packet.h"
#include "media/rtp/rtcp.h"
#include "media/rtp/serial.h"

// What a receiver records for its reports to the sender.
namespace tarnwel::webrtc {

// The gaps and the statistics of one stream (RFC 3550, appendix A; RFC 4585, section 6.2.1).
class reception {
public:
    reception(uint32_t clockRate, bool asksAgain) : clockRate(clockRate), asksAgain(asksAgain) {}

    // False if the packet has arrived before.
    bool Arrived(const rtp::Packet& packet, bool resent, MonoTime now);
    void SenderReported(uint64_t ntpTime, MonoTime now);

    std::vector<uint16_t> TakeMissing(MonoTime now);  // the packets to request now
    MonoTime Due() const { return due; }
    rtp::ReceptionReport TakeReport(uint32_t ssrc, MonoTime now);

private:
    struct gap {
        MonoTime askAt;
        int asked = 0;
    };

    void advanceTo(int64_t number, MonoTime now);
    void measureJitter(uint32_t timestamp, MonoTime now);

    uint32_t clockRate;
    bool asksAgain;

    std::optional<int64_t> highest;  // sequence numbers that don't wrap
    std::bitset<4096> seen;          // of the latest numbers; a ring buffer
    std::map<int64_t, gap> missing;
    MonoTime due = MonoTime::max();

    int64_t expected = 0;
    int64_t received = 0;
    int64_t expectedAtReport = 0;
    int64_t receivedAtReport = 0;
    std::optional<uint32_t> transit;
    double jitter = 0;
    uint32_t senderReport = 0;
    MonoTime senderReportAt;
};

// The arrival times of all streams' packets, by their transport-wide numbers.
class arrivals {
public:
    void Arrived(uint16_t number, MonoTime now);
    MonoTime Due() const;
    rtp::TransportFeedback TakeFeedback();  // call it when it is due

private:
    rtp::Unwrapper<uint16_t> numbers;
    std::optional<int64_t> next;  // the first number that has not been reported
    std::map<int64_t, MonoTime> times;
    uint8_t sent = 0;
};

// Converts a duration to the steps of an RTP clock; wraps.
uint32_t ticksOf(Duration time, uint32_t clockRate);

}  // namespace tarnwel::webrtc
