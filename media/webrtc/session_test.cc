/*
 * Tests the parts below the Peer without sockets or threads. The Session tests feed hand-written
 * descriptions and one STUN request into a session and check its answers, its state and the
 * datagrams it sends. The others drive streams, reception and arrivals directly with chosen
 * packets and times. Clock and randomness are fakes, so nothing waits and a run can be repeated.
 */
#include "media/webrtc/session.h"

#include <gtest/gtest.h>

#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/random.h"

namespace tarnwel::webrtc {
namespace {

using namespace std::chrono_literals;

const sdp::Codec opus{111, "opus", 48000, 2};
const sdp::Codec h264{102, "H264", 90000, 0, "packetization-mode=1", {"nack", "nack pli"}};
const sdp::Codec rtx{103, "rtx", 90000, 0, "apt=102"};

// The session keeps a reference to config and its callback writes to sent, so both are declared
// before it. Our side offers to send audio and to receive H264 video.
struct Session : testing::Test {
    // The lines of our description that begin with one of these texts.
    std::string lines(std::initializer_list<std::string_view> starts) const {
        const auto text = ours.LocalDescription(true);
        std::string found;
        for (const auto line : Split(text, '\n')) {
            for (const auto start : starts) {
                // Trim also removes the carriage return that Split leaves at the end of a line.
                if (line.starts_with(start)) found += Format("{}\n", Trim(line));
            }
        }
        return found;
    }

    const std::string head =
        "v=0\na=ice-ufrag:abcd\na=ice-pwd:secret\na=fingerprint:sha-256 00\na=setup:actpass\n";
    kit::FakeClock clock;
    kit::SeededRandom random{1};
    Config config{
        .Media = {{Kind::Audio, true, false, {opus}}, {Kind::Video, false, true, {h264, rtx}}}};
    std::vector<Bytes> sent;
    session ours{
        clock, random, config, {}, [this](ice::Link, const net::Endpoint&, ByteView octets) {
            sent.push_back(Copy(octets));
        }};
};

// The offer has more than our config can serve. VP8 is refused, and so is the audio outside the
// bundle. Of the H264 formats only 98 has our packetization mode, and 99 comes along as its rtx.
// The one audio we send goes to a1, which leaves a2 inactive. The answer uses the offer's 98, 99
// and 109, not our own 102, 103 and 111.
TEST_F(Session, AnAnswerKeepsEverySectionWithTheOffersNumbers) {
    ASSERT_TRUE(ours.Answer(
        head +
        "a=group:BUNDLE d v8 v a1 a2\n"
        "m=application 9 UDP/DTLS/SCTP webrtc-datachannel\na=mid:d\n"
        "m=video 9 UDP/TLS/RTP/SAVPF 96\na=mid:v8\na=rtpmap:96 VP8/90000\n"
        "m=video 9 UDP/TLS/RTP/SAVPF 96 97 98 99 100\na=mid:v\na=rtpmap:96 VP8/90000\n"
        "a=rtpmap:97 rtx/90000\na=fmtp:97 apt=96\na=rtpmap:98 h264/90000\n"
        "a=fmtp:98 profile-level-id=640032;packetization-mode=1\na=rtcp-fb:98 nack\n"
        "a=rtcp-fb:98 ccm fir\na=rtpmap:99 rtx/90000\na=fmtp:99 apt=98\na=rtpmap:100 H264/90000\n"
        "m=audio 9 UDP/TLS/RTP/SAVPF 109\na=mid:a1\na=rtpmap:109 opus/48000/2\n"
        "m=audio 9 UDP/TLS/RTP/SAVPF 109\na=mid:a2\na=rtpmap:109 opus/48000/2\n"
        "m=audio 9 UDP/TLS/RTP/SAVPF 109\na=mid:apart\na=rtpmap:109 opus/48000/2\n"));
    EXPECT_EQ(lines({"m=", "a=group", "a=send", "a=recv", "a=inactive", "a=rtcp-fb"}),
              "a=group:BUNDLE d v a1 a2\n"
              "m=application 9 UDP/DTLS/SCTP webrtc-datachannel\n"
              "m=video 0 UDP/TLS/RTP/SAVPF 96\n"
              "m=video 9 UDP/TLS/RTP/SAVPF 98 99\na=recvonly\na=rtcp-fb:98 nack\n"
              "m=audio 9 UDP/TLS/RTP/SAVPF 109\na=sendonly\n"
              "m=audio 9 UDP/TLS/RTP/SAVPF 109\na=inactive\n"
              "m=audio 0 UDP/TLS/RTP/SAVPF 109\n");
}

TEST_F(Session, ARefusedDescriptionChangesNothing) {
    const std::string audio = "m=audio 9 UDP/TLS/RTP/SAVPF 111\na=rtpmap:111 opus/48000/2\n";
    // The video is rejected with port 0, so only one accepted section is left and no bundle is
    // needed.
    const std::string both = audio + "m=video 0 UDP/TLS/RTP/SAVPF 102\n";
    // Keeps only the text after the last colon, which is the detail of the error.
    const auto why = [](const Result<void>& outcome) {
        const auto text = kit::Show(outcome);
        return text.substr(text.rfind(':') + 1);
    };
    EXPECT_EQ(why(ours.Accept(head + both)), " an answer without an offer");
    EXPECT_EQ(why(ours.Answer(head)), " no media in common");
    ASSERT_TRUE(ours.Offer(false));
    EXPECT_EQ(why(ours.Answer(head + audio)), " an offer while ours is unanswered");
    EXPECT_EQ(why(ours.Accept(head + audio)), " the answer's sections are not the offer's");
    EXPECT_EQ(why(ours.Accept("v=0\n" + both)), " no ICE credentials");
    EXPECT_EQ(why(ours.Accept("v=0\na=ice-ufrag:a\na=ice-pwd:b\n" + both)), " no fingerprint");
    // None of the refused descriptions has started ICE.
    EXPECT_EQ(ours.Status(), State::New);

    // Now both sections are accepted, but there is no bundle to join them.
    EXPECT_EQ(why(ours.Accept(head + audio + "m=video 9 UDP/TLS/RTP/SAVPF 102\n")),
              " the answer wants a transport for each of its media");

    // Succeeds only because the refused answers left the offer waiting.
    ASSERT_TRUE(ours.Accept(head + both));
    const auto before = ours.LocalDescription(true);
    // The section's own fingerprint replaces the one in the head, so the certificate differs from
    // the accepted one. Comparing the whole text below also shows that the version wasn't raised.
    EXPECT_EQ(why(ours.Answer(head + audio + "a=fingerprint:sha-256 01\n")),
              " the peer's certificate has changed");
    EXPECT_EQ(ours.LocalDescription(true), before);
    EXPECT_EQ(ours.Status(), State::Connecting);
}

// The request claims the controlled role with the highest tie-breaker. An agent that believed
// itself controlled too would lose that comparison and answer with a role conflict, so error code
// 0 shows that Offer had already made us controlling.
TEST_F(Session, AnOffererControlsEvenForChecksBeforeTheAnswer) {
    ASSERT_TRUE(ours.Offer(false));
    const auto offered = sdp::Parse(ours.LocalDescription(true)).value().Sections[0].Transport;
    // As ICE requires, the user name puts the receiver's fragment first, and the receiver's
    // password signs the request.
    auto check = stun::Writer(stun::Method::Binding, stun::Class::Request, {})
                     .Add(stun::Attribute::Username, AsBytes(offered.Fragment + ":abcd"))
                     .AddNumber(stun::Attribute::Controlled, UINT64_MAX)
                     .Finish(AsBytes(offered.Password));
    ours.Receive(ice::Link::Socket, {net::Address::Loopback4(), 9}, check);
    // Only the response is sent: without the peer's credentials we can't begin checks of our own.
    ASSERT_EQ(sent.size(), 1U);
    EXPECT_EQ(stun::Message::Parse(sent[0]).value().ErrorCode(), 0);
}

// The cases run in order and share one stream. Number 5 opens the gap that the resent 2 and 3
// fill, and the second 2 is dropped as a repeat. The first two payload octets of a resent packet
// hold its original number, so "0002 02" becomes packet 2 with payload 02.
TEST(Streams, UnwrapsResentPacketsAndDropsProbesAndForgeries) {
    const Bytes secret(16, 1);
    const srtp::Keys keys{srtp::Suite::Aes128Sha1_80, secret, ByteView(secret).first(14)};
    const kit::FakeClock clock;
    kit::SeededRandom random(1);
    const identity own(random);
    // SSRC a1 is announced as the repair stream of a0, while b1 in the cases below is not.
    const terms agreed{.receiving = {{102, {Kind::Video, h264}}, {103, {Kind::Video, rtx, 102}}},
                       .repairs = {{0xa1, 0xa0}}};
    streams ours(clock, own, agreed,
                 {srtp::Sender::New(keys).value(), srtp::Receiver::New(keys).value()},
                 [](ByteView) {});
    auto theirs = srtp::Sender::New(keys).value();
    const struct {
        const char* name;
        const char* octets;
        const char* want;
        bool forged = false;
    } cases[] = {
        {"first", "8066 0001 00000009 000000a0 01", "new a0 102 #1 01"},
        {"after a gap", "8066 0005 00000009 000000a0 05", "a0 102 #5 05"},
        {"resent", "8067 0700 00000009 000000a1 0002 02", "a0 102 #2 02"},
        {"resent twice", "8067 0701 00000009 000000a1 0002 02", ""},
        {"a probe", "a067 0702 00000009 000000a1 00030004", ""},
        {"resent from an unannounced SSRC", "8067 0001 00000009 000000b1 0003 03", "a0 102 #3 03"},
        {"another payload type", "8060 0006 00000009 000000a0 06", ""},
        {"forged", "8066 0007 00000009 000000a0 07", "", true},
    };
    for (const auto& c : cases) {
        auto datagram = kit::FromHex(c.octets);
        ASSERT_TRUE(theirs.Protect(datagram)) << c.name;
        // Changed after Protect, so the packet no longer matches its authentication tag.
        if (c.forged) datagram[rtp::HeaderSize] ^= 1;
        const auto got = ours.Receive(datagram);
        EXPECT_EQ(
            got ? Format("{}{:x} {} #{} {}", got->first ? "new " : "", got->packet.SSRC,
                         got->packet.PayloadType, got->packet.Sequence, Hex(got->packet.Payload))
                : "",
            c.want)
            << c.name;
    }
}

TEST(Reception, RequestsMissingPacketsUntilTheyComeOrAreGivenUp) {
    reception stream(90000, true);
    MonoTime now(1h);
    const auto arrives = [&](uint16_t sequence, bool resent = false) {
        return stream.Arrived({.Sequence = sequence}, resent, now);
    };
    // From 65533 to 2 is a step of 5, which leaves 65534, 65535, 0 and 1 missing; 65534 then
    // arrives late.
    EXPECT_TRUE(arrives(65533) && arrives(2) && arrives(65534));
    // Moves the time forward to exactly when the stream wants to be asked; the lines below do the
    // same.
    EXPECT_EQ(stream.TakeMissing(now = stream.Due()), (std::vector<uint16_t>{65535, 0, 1}));
    EXPECT_TRUE(arrives(0, true));
    EXPECT_FALSE(arrives(0, true));
    EXPECT_FALSE(arrives(0));  // the original was only late
    EXPECT_FALSE(arrives(2, true));

    // Six packets were expected, from 65533 to 2, and four arrived. The loss is 2 of 6, or 85 in
    // 256ths, and 0x10002 is number 2 after one wrap.
    const auto report = stream.TakeReport(7, now);
    EXPECT_EQ(report.HighestSequence, 0x10002U);
    EXPECT_EQ(report.TotalLost, 2);
    EXPECT_EQ(report.FractionLost, 256 / 3);

    EXPECT_EQ(stream.TakeMissing(now = stream.Due()), (std::vector<uint16_t>{65535, 1}));
    // Two requests have been made. Eight more reach the limit of ten, and the ninth call drops
    // both gaps.
    for (int i = 0; i < 9; i++) stream.TakeMissing(now = stream.Due());
    EXPECT_TRUE(arrives(30000));  // a new numbering, not a loss
    EXPECT_EQ(stream.Due(), MonoTime::max());
}

TEST(Arrivals, ReportsTimesAndLosses) {
    arrivals all;
    // A multiple of 64 ms, so the reference time is exactly 5 and the deltas count from start.
    const MonoTime start(5 * 64ms);
    all.Arrived(65535, start + 1ms);
    all.Arrived(2, start + 2ms);
    all.Arrived(1, start + 3ms);  // out of order
    Bytes octets;
    rtp::AppendTransportFeedback(octets, all.TakeFeedback());
    // Symbols: small, lost, small, large. Deltas of 1 ms, 2 ms and -1 ms.
    EXPECT_EQ(
        Hex(octets),
        Hex(kit::FromHex("8fcd0006 00000000 00000000 ffff0004 00000500 d180 04 08 fffc 0000")));

    // The first feedback ended with 2, so 0 is ignored and the next one begins at 3. Number 3 is
    // reported as lost, and 4 came after 5 ms, which is 20 steps of 250 us.
    all.Arrived(0, start + 4ms);  // too late
    all.Arrived(4, start + 5ms);
    const auto next = all.TakeFeedback();
    EXPECT_EQ(next.First, 3);
    EXPECT_EQ(next.Deltas, (std::vector<std::optional<int16_t>>{std::nullopt, 20}));
}

}  // namespace
}  // namespace tarnwel::webrtc
