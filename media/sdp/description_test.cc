/*
 * Feeds Parse whole descriptions as text and checks the result or the exact error. The first test
 * reads one long description with a session part and three sections, so that inherited,
 * overridden, reordered and unreadable lines meet in one result. The second takes inputs that must
 * be refused and compares the whole message, so a refusal for another reason fails too.
 */
#include "media/sdp/description.h"

#include <gtest/gtest.h>

namespace tarnwel::sdp {
namespace {

TEST(Description, ReadsSectionsWithInheritedLines) {
    const auto read = Parse(
        "v=0\no=- 1 2 IN IP4 0.0.0.0\ns=-\nt=0 0\na=ice-lite\na=group:BUNDLE a v\n"
        "a=fingerprint:sha-256 0A:FF\na=ice-ufrag:common\na=ice-pwd:secret\na=recvonly\n"
        "m=audio 9 UDP/TLS/RTP/SAVPF 111 0 300\r\na=mid:a\r\na=rtpmap:111 OPUS/48000/2\r\n"
        "a=ice-ufrag:own\r\na=candidate:1 1 udp 5 10.0.0.7 9 typ host\r\n"
        "m=video 0 UDP/TLS/RTP/SAVPF 96 97\na=bundle-only\na=mid:v\na=mid:x\ry\na=sendonly\n"
        "a=fmtp:97 rtx-time=3000; apt=96\na=rtpmap:97 rtx/90000\na=rtcp-fb:* nack pli\n"
        "a=extmap:3/sendonly urn:x more\na=ssrc-group:FID 4294967295 7\n"
        "m=video 0 UDP/TLS/RTP/SAVPF 96\n");
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->Lite);
    EXPECT_EQ(read->Bundle, (std::vector<std::string>{"a", "v"}));
    ASSERT_EQ(read->Sections.size(), 3U);

    const auto& audio = read->Sections[0];
    EXPECT_TRUE(!audio.Sends && audio.Receives);
    // Three formats are offered, but 300 doesn't fit the 8 bits of PayloadType, so it is left out
    // and the section stays.
    ASSERT_EQ(audio.Codecs.size(), 2U);
    EXPECT_EQ(audio.Codecs[0].Channels, 2);
    // Format 0 has no rtpmap line; its name comes from the static payload types of RTP.
    EXPECT_EQ(audio.Codecs[1].Name, "PCMU");
    EXPECT_EQ(audio.Transport.Fragment + " " + audio.Transport.Password, "own secret");
    EXPECT_EQ(audio.Transport.Candidates.at(0), "candidate:1 1 udp 5 10.0.0.7 9 typ host");

    const auto& video = read->Sections[1];
    // The port is 0, yet "bundle-only" keeps the section from counting as rejected. Its own
    // "sendonly" replaces the inherited "recvonly".
    EXPECT_TRUE(!video.Rejected && video.Sends && !video.Receives);
    // The second mid has a carriage return inside, so that line is ignored and "v" stays.
    EXPECT_EQ(video.Mid, "v");
    EXPECT_EQ(video.Codecs.at(1).Parameter("apt"), "96");
    EXPECT_TRUE(video.Codecs[0].HasFeedback("nack pli"));
    EXPECT_FALSE(video.Codecs[0].HasFeedback("nack"));
    EXPECT_EQ(video.Extensions.at("urn:x"), 3);
    EXPECT_EQ(video.Repairs.at(7), 4294967295U);
    EXPECT_EQ(video.Transport.Fingerprints.at(0), "sha-256 0A:FF");
    // Port 0 without "bundle-only" is a rejection.
    EXPECT_TRUE(read->Sections[2].Rejected);
}

TEST(Description, Refusals) {
    std::string many = "v=0\n";
    for (int i = 0; i < 65; i++) many += "m=audio 9 RTP/AVP 0\n";
    const std::pair<std::string, std::string> cases[] = {
        {"<html>", "no version"},
        {"v=0\nm=video 9", "a media line is cut short"},
        {"v=0\nm=video 9 RTP/AVP 96\ra=x", "a media line can't be read"},
        {many, "too many sections"},
        {"v=0\n" + std::string(300'000, '\n'), "too long"},
    };
    for (const auto& [text, why] : cases) {
        const auto read = Parse(text);
        // A text that is read by mistake gives "", which matches no expected message.
        EXPECT_EQ(read ? "" : read.error().Text(), "sdp: malformed description: " + why);
    }
}

}  // namespace
}  // namespace tarnwel::sdp
