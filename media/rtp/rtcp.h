#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"

// Messages between senders and receivers of RTP: RFC 3550, section 6, and the feedback of RFC 4585
// and RFC 5104. `Sender` is always the SSRC of the message's own sender, and `Media` the SSRC of
// the stream that it is about.
namespace tarnwel::rtp {

struct ReceptionReport {
    uint32_t Media = 0;
    uint8_t FractionLost = 0;  // in 256ths, since the last report
    int32_t TotalLost = 0;     // has 24 bits; duplicates can bring it below zero
    uint32_t HighestSequence = 0;
    uint32_t Jitter = 0;
    uint32_t LastSenderReport = 0;  // the middle 32 bits of its NTP time
    uint32_t Delay = 0;             // time since then, in 65536ths of a second
};

struct SenderReport {
    uint32_t Sender = 0;
    uint64_t NTPTime = 0;
    uint32_t RTPTime = 0;
    uint32_t Packets = 0;
    uint32_t Octets = 0;                   // of payloads
    std::vector<ReceptionReport> Reports;  // at most 31
};

struct ReceiverReport {
    uint32_t Sender = 0;
    std::vector<ReceptionReport> Reports;  // at most 31
};

struct Nack {
    uint32_t Sender = 0;
    uint32_t Media = 0;
    std::vector<uint16_t> Missing;  // sequence numbers, the oldest first
};

struct PictureLoss {
    uint32_t Sender = 0;
    uint32_t Media = 0;
};

struct FullIntraRequest {
    uint32_t Sender = 0;
    uint32_t Media = 0;
    uint8_t Number = 0;  // one more with each new request
};

using Control = std::variant<SenderReport, ReceiverReport, Nack, PictureLoss, FullIntraRequest>;

// Returns the packets of a compound datagram, without those of other kinds.
Result<std::vector<Control>> ParseRTCP(ByteView datagram);
void AppendRTCP(Bytes& to, const Control& packet);

// The arrival times of a whole connection's packets, for the sender's estimate of the bandwidth
// (draft-holmer-rmcat-transport-wide-cc-extensions-01, section 3.1).
struct TransportFeedback {
    uint32_t Sender = 0;
    uint32_t Media = 0;
    uint16_t First = 0;          // the transport-wide number of the first packet
    uint32_t ReferenceTime = 0;  // in steps of 64 ms; has 24 bits
    uint8_t Number = 0;          // one more with each feedback
    // For each packet the time since the arrival before it, in steps of 250 µs. Empty: lost.
    std::vector<std::optional<int16_t>> Deltas;
};

// We only send these two.
void AppendTransportFeedback(Bytes& to, const TransportFeedback& feedback);
void AppendCNAME(Bytes& to, uint32_t sender, std::string_view name);  // up to 255 octets

// Seconds since 1900 in the upper 32 bits, their fraction in the lower.
uint64_t NTPTime(WallTime time);

}  // namespace tarnwel::rtp
