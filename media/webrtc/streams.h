#pragma once

#include <set>

#include "media/webrtc/negotiation.h"
#include "media/webrtc/reception.h"
#include "platform/dtls/connection.h"

namespace tarnwel::webrtc {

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
