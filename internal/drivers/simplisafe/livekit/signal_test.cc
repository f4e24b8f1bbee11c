/*
 * Pins the signalling down to its octets: requests are compared with the exact encoding, and
 * responses are given as hex and shown as a short text. Errors are compared as text too, so a
 * change of wording fails here.
 */
#include "internal/drivers/simplisafe/livekit/signal.h"

#include <gtest/gtest.h>

#include "base/time_text.h"
#include "tests/kit/octets.h"

namespace tarnwel::simplisafe::livekit {
namespace {

TEST(Signal, JoinURL) {
    const std::string query =
        "/rtc?access_token=a%2Bb&auto_subscribe=1&protocol=15&sdk=js&version=2.22.3";
    const std::pair<const char*, std::string> cases[] = {
        {"https://room/", "wss://room" + query},
        {"http://room:7880/x//?old=1", "ws://room:7880/x" + query},
        {"wss://room", "wss://room" + query},
        {"room", "simplisafe: livekit url: not an address"},
        {"wss://room/\r\nHost: other", "simplisafe: livekit url: not an address"},
    };
    for (const auto& [room, want] : cases) EXPECT_EQ(kit::Show(JoinURL(room, "a+b")), want);
}

TEST(Signal, Requests) {
    EXPECT_EQ(Hex(LeaveRequest()), "4200");
    // 82 01 is the tag of field 16, 07 the length, 08 the inner tag, and the last six octets hold
    // the milliseconds.
    EXPECT_EQ(Hex(PingRequest(FromUnix(1'700'000'000))), "8201070880d095ffbc31");
    // Long enough that lengths need two octets: 300 is ac 02, and the whole of 8 + 3 + 300 = 311
    // is b7 02.
    EXPECT_EQ(AsText(AnswerRequest(std::string(300, 'v'))),
              "\x12\xb7\x02\x0a\x06"
              "answer\x12\xac\x02" +
                  std::string(300, 'v'));
    EXPECT_EQ(AsText(TrickleRequest({"c", "0", 1, "u"})),
              "\x1a\x4b\x0a\x47"
              R"({"candidate":"c","sdpMid":"0","sdpMLineIndex":1,"usernameFragment":"u"})"
              "\x10\x01");
}

// Each part after the join begins with a space, so a message without a join shows up with a
// leading one.
std::string text(const Result<Response>& response) {
    if (!response) return response.error().Text();
    std::string said;
    if (response->Join) {
        said = "join " + DurationText(response->Join->PingInterval);
        for (const auto& server : response->Join->Servers) {
            said += Format(" {}{}:{}", ListText(server.URLs), server.Username, server.Password);
        }
    }
    if (!response->Offer.empty()) said += " offer " + response->Offer;
    if (!response->Candidate.empty()) said += " candidate " + response->Candidate;
    return response->Leave ? said + " leave" : said;
}

TEST(Signal, Responses) {
    constexpr const char* bad = "simplisafe: bad livekit message";
    // The last case is sound on the outside and broken only in a server's entry, which must still
    // fail the whole message.
    const std::pair<const char*, const char*> cases[] = {
        {"0a15 2a06 0a0161 0a0162 2a09 0a0163 120175 1a0170 580a", "join 10s [a b]: [c]u:p"},
        {"0a00 1a06 0a016f 120176", "join 0s offer v"},
        {"0a0b 58ffffffffffffffffff01", "join 24h0m0s"},
        {"2205 0a0163 1001", " candidate c"},
        {"2203 0a0163", ""},  // for the publishing connection
        {"4200", " leave"},
        {"4001 a20102ffff", ""},
        {"1a05 1201", bad},
        {"0a03 2a01 0b", bad},
    };
    for (const auto& [octets, want] : cases) {
        EXPECT_EQ(text(ParseResponse(kit::FromHex(octets))), want) << octets;
    }
}

}  // namespace
}  // namespace tarnwel::simplisafe::livekit
