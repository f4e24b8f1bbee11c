#pragma once

#include <bitset>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "media/rtp/packet.h"
#include "media/rtp/rtcp.h"
#include "media/webrtc/negotiation.h"
#include "platform/dtls/connection.h"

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

struct delivery {
    Track track;
    bool first = false;  // the first packet of its track
    rtp::Packet packet;
};

// The RTP and RTCP of a connection that has its keys. It has no socket and no timer. Not
// thread-safe.
class streams {
public:
    // `own` and `agreed` must outlive it; the terms may change between calls.
    streams(const Clock& clock, const identity& own, const terms& agreed,
            dtls::Protection protection, std::function<void(ByteView)> send);

    Result<void> Send(Kind kind, rtp::Packet packet);
    // Decrypts in place: the packet points into the datagram.
    std::optional<delivery> Receive(std::span<uint8_t> datagram);

    void RequestKeyFrame();
    uint32_t KeyFramesRequested() const { return keyFramesRequested; }  // by the peer, so far

    void Tick();
    MonoTime Due() const;

private:
    struct outgoing {
        struct kept {
            uint16_t sequence = 0;
            Bytes octets;  // as it was sent
            MonoTime resendFrom;
        };
        std::vector<kept> history;  // a ring buffer, by sequence number
        uint32_t clockRate = 0;
        uint32_t packets = 0;
        uint32_t octets = 0;
        uint32_t timestamp = 0;
        MonoTime sentAt;
    };
    struct incoming {
        terms::payload payload;
        reception state;
        MonoTime heard;
        uint8_t intraRequests = 0;
    };

    Result<ByteView> unprotect(std::span<uint8_t> datagram, bool control);
    std::optional<delivery> takePacket(rtp::Packet packet);
    bool unwrap(rtp::Packet& packet, uint8_t originalType) const;
    void takeControl(const rtp::Control& control);
    void resend(outgoing& stream, const std::vector<uint16_t>& missing);
    void sendReports(const Moment& now);
    Bytes compound(const rtp::Control& report, uint32_t sender) const;
    void sendFeedback(const rtp::Control& feedback);
    void sendControl(Bytes datagram);

    const Clock& clock;
    const identity& own;
    const uint32_t reporter;  // the SSRC of our reports as a receiver
    const terms& agreed;
    dtls::Protection protection;
    const std::function<void(ByteView)> send;

    std::map<Kind, outgoing> sent;
    std::map<uint32_t, incoming> received;
    std::set<uint32_t> sources;  // all SSRCs that SRTP keeps a state for
    arrivals transportWide;
    uint32_t lastSource = 0;
    uint32_t keyFramesRequested = 0;
    MonoTime nextReport;
    Bytes buffer;
};

}  // namespace tarnwel::webrtc
