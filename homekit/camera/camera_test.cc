/*
 * Checks the octets of camera values in both directions. Expected values and requests are written
 * in a small notation that octets() turns into bytes, working out the lengths in parentheses.
 * Encoders are compared with it through expectValue(). Parsers go through expectParsed(), which
 * changes one detail of a valid request per case and compares the fields, printed by a show
 * function, or the error text. One session constant is used throughout, so that expectParsed() can
 * check it apart from the printed fields.
 */
#include <gtest/gtest.h>

#include "homekit/camera/recording.h"
#include "homekit/camera/secure_video.h"
#include "homekit/camera/stream.h"
#include "tests/kit/octets.h"

namespace tarnwel::camera {
namespace {

// The first text comes from the checks on a value's items, the second from the TLV8 decoder when a
// length reaches past the end.
constexpr const char* malformed = "camera: malformed TLV";
constexpr const char* truncated = "tlv8: truncated item";

constexpr SessionID session{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

// Octets from hexadecimal digits. (…) puts the length before its content, '…' is text and # is the
// session.
Bytes octets(std::string_view notation) {
    // A stack of unfinished hex strings, one for each open parenthesis, above the result at the
    // bottom. Parentheses must be balanced. In 05(02(b1)) the inner content b1 becomes 01b1, the
    // outer one 0201b1, and the whole 050302b1.
    std::vector<std::string> open(1);
    for (size_t i = 0; i < notation.size(); i++) {
        if (notation[i] == '(') {
            open.emplace_back();
        } else if (notation[i] == ')') {
            // Decoding first makes the length count octets, not digits or spaces. It is written
            // with two digits, so the content must stay below 256 octets.
            const Bytes value = kit::FromHex(open.back());
            open.pop_back();
            open.back() += Format("{:02x}", value.size()) + Hex(value);
        } else if (notation[i] == '\'') {
            // Jumping to the closing quote, which must be there, keeps digits and parentheses
            // inside a text from being read as notation.
            const size_t end = notation.find('\'', i + 1);
            open.back() += Hex(AsBytes(notation.substr(i + 1, end - i - 1)));
            i = end;
        } else {
            open.back() += notation[i] == '#' ? Hex(session) : std::string(1, notation[i]);
        }
    }
    return kit::FromHex(open.back());
}

// Comparing hex strings makes a failure readable, and spaces in the notation don't matter.
void expectValue(const Bytes& value, std::string_view want) {
    EXPECT_EQ(Hex(value), Hex(octets(want))) << want;
}

// A valid request with `from` replaced by `to`, and the result.
struct variation {
    // Only the first occurrence is replaced. If both this and the replacement are empty, the valid
    // request itself is tested.
    const char* from;
    const char* to;
    std::string want;
};

// The replacement happens in the notation, before lengths are worked out, so 03(b2) can grow and
// still be well formed. To get a wrong length, a case writes it out: 0302b2 announces two octets
// and has one.
template <class Parse, class Show>
void expectParsed(Parse parse, Show show, std::string_view good,
                  std::initializer_list<variation> cases) {
    for (const auto& c : cases) {
        std::string request(good);
        const std::string_view from = c.from;
        // A text that isn't in the request fails here with its name; replace() would throw at
        // npos.
        ASSERT_NE(request.find(from), std::string::npos) << from;
        request.replace(request.find(from), from.size(), c.to);
        const auto parsed = parse(octets(request));
        EXPECT_EQ(parsed ? show(*parsed) : parsed.error().Text(), c.want) << request;
        // Results without a session, such as the bool of ParseSolicitOffer, skip this check at
        // compile time. For the others the show functions can leave the session out.
        if constexpr (requires { parsed->Session; }) {
            EXPECT_TRUE(!parsed || parsed->Session == session) << request;
        }
    }
}

// The cast prints enums by their code and bool as 0 or 1. At least one number is needed, since
// substr(1) throws on an empty string.
template <class... Number>
std::string numbers(Number... number) {
    std::string text;
    ((text += ' ', text += std::to_string(static_cast<uint64_t>(number))), ...);
    return text.substr(1);
}

TEST(Stream, OnlyTheListOfSuitesHasSeparators) {
    expectValue(
        SupportedVideo({H264Profile::ConstrainedBaseline}, {H264Level::Level31}, {{640, 480, 30}}),
        "011b 010100 0209 030100 010100 020100 030b 01028002 0202e001 03011e");
    // Two elements in each list show that profiles, levels and sizes follow each other directly.
    // 8002 is 0x0280, or 640.
    expectValue(
        SupportedVideo({H264Profile::Main, H264Profile::High},
                       {H264Level::Level32, H264Level::Level40}, {{640, 480, 30}, {320, 240, 15}}),
        "01(01(00) 02(03(00) 01(01) 01(02) 02(01) 02(02))"
        "   03(01(8002) 02(e001) 03(1e)) 03(01(4001) 02(f000) 03(0f)))");
    // Each pair of codec and rate has an item of its own, even if the codec is the same. The last
    // item, 020100, is the false of the first argument.
    expectValue(
        SupportedAudio(false, {{AudioCodec::Opus, 1, AudioRate::KHz16, BitrateMode::Variable},
                               {AudioCodec::Opus, 1, AudioRate::KHz24, BitrateMode::Variable}}),
        "010e 010103 0209 010101 020100 030101 010e 010103 0209 010101 020100 030102 020100");
    // The separator here is an empty item of type 255, not 0.
    expectValue(SupportedRTP({CryptoSuite::Aes128CmSha1Tag80, CryptoSuite::Aes256CmSha1Tag80}),
                "020100 ff00 020101");
    expectValue(Status(StreamingStatus::InUse), "010101");
}

TEST(Stream, ParseSetup) {
    const auto show = [](const Endpoints& e) {
        return Format("{} {} {}/{} {}/{}", e.Addr.Text(),
                      numbers(e.VideoPort, e.AudioPort, e.Video.Suite, e.Audio.Suite),
                      Hex(e.Video.Key), Hex(e.Video.Salt), Hex(e.Audio.Key), Hex(e.Audio.Salt));
    };
    // Key and salt may be missing and then read as empty, but a port must have exactly two octets
    // and a suite one. The zone lo, the loopback interface on Linux, stays in the address while
    // phone0 is dropped; an empty zone, or one after an IPv4 address, is refused.
    expectParsed(ParseSetup, show,
                 "01(#) 03(01(00) 02('10.0.0.7') 03(8813) 04(8a13))"
                 "04(01(00) 02(a1) 03(a2)) 05(01(01) 02(b1) 03(b2))",
                 {
                     {"", "", "10.0.0.7 5000 5002 0 1 a1/a2 b1/b2"},
                     {"02(a1) 03(a2)", "", "10.0.0.7 5000 5002 0 1 / b1/b2"},
                     {"10.0.0.7", "fe80::1%lo", "fe80::1%lo 5000 5002 0 1 a1/a2 b1/b2"},
                     {"10.0.0.7", "fe80::1%phone0", "fe80::1 5000 5002 0 1 a1/a2 b1/b2"},
                     {"10.0.0.7", "fe80::1%", malformed},
                     {"10.0.0.7", "10.0.0.7%lo", malformed},
                     {"10.0.0.7", "phone.local", malformed},
                     {"#", "#00", malformed},
                     {"8813", "88", malformed},
                     {"8a13", "8a1300", malformed},
                     {"05(", "09(", malformed},
                     {"01(01)", "01(0100)", malformed},
                     {"03(b2)", "0302b2", truncated},
                 });
}

TEST(Stream, TheResponseNamesTheAddressInItsOwnFamily) {
    // An IPv4 address mapped into IPv6 is written in its short form with family code 0, not 1.
    const std::pair<const char*, std::string> cases[] = {
        {"::ffff:192.168.1.20", "01(00) 02('192.168.1.20')"},
        {"fd00::7", "01(01) 02('fd00::7')"},
    };
    for (const auto& [address, want] : cases) {
        const Endpoints endpoints{session,
                                  net::Address::Parse(address).value(),
                                  5000,
                                  80,
                                  {CryptoSuite::Aes256CmSha1Tag80, {0xa1}, {0xa2}},
                                  {}};
        // Beware of 5000 in the expected octets: it is the audio port 80, or 0x0050, with the low
        // octet first, while the video port 5000 is 8813. The suite, key and salt that were left
        // at their defaults are still written, the last two as empty items.
        expectValue(endpoints.Response(SetupStatus::Busy, 0x01020304, 5),
                    "01(#) 02(01) 03(" + want +
                        "03(8813) 04(5000))"
                        "04(01(01) 02(a1) 03(a2)) 05(01(00) 02() 03()) 06(04030201) 07(05000000)");
    }
}

// The braces allow only a conversion to double that can't lose anything, so a float interval
// prints unchanged.
std::string showRTP(const RTP& r) {
    return Format("[{} {}s]", numbers(r.PayloadType, r.SSRC, r.MaxBitrate, r.MTU, r.ComfortNoise),
                  kit::Show(double{r.RTCPInterval}));
}

// A part that the request doesn't have leaves no word behind, which tells it from a part whose
// fields are all 0.
std::string showSelected(const Selected& s) {
    std::string text = numbers(s.Command);
    if (const auto& v = s.Video) {
        const auto& size = v->Resolution;
        text += " video " + numbers(v->Profile, v->Level, size.Width, size.Height, size.FPS) +
                showRTP(v->RTP);
    }
    if (const auto& a = s.Audio) {
        text += " audio " +
                numbers(a->Codec, a->Channels, a->SampleRate(), a->PacketTime, a->Comfort) +
                showRTP(a->RTP);
    }
    return text;
}

TEST(Stream, ParseSelected) {
    // Empty items 2 and 3 still bring video and audio into being, with every field 0. The sample
    // rate shows 8000, as that is what rate code 0 means.
    expectParsed(ParseSelected, showSelected, "01(01(#) 02(00))",
                 {
                     {"", "", "0"},
                     {"))", ")) 02() 03()",
                      "0 video 0 0 0 0 0[0 0 0 0 0 0s] audio 0 0 8000 0 0[0 0 0 0 0 0s]"},
                     {"02(00)", "", malformed},
                     {"#", "00", malformed},
                 });
    // Most numbers may have odd lengths: 0f0000 is 15, and of the nine octets of the SSRC the low
    // four count, giving 7. The interval is a 4-octet float, so 0000003f is 0.5 but eight octets
    // read as 0. A payload type of two octets reads as 0 too.
    expectParsed(
        ParseSelected, showSelected,
        "01(01(#) 02(01)) 02(01(00) 02(01(01) 02(02) 03(00)) 03(01(0005) 02(d002) 03(1e))"
        "04(01(63) 02(ffffffff) 03(2b01) 04(0000003f) 05(6205)))",
        {
            {"", "", "1 video 1 2 1280 720 30[99 4294967295 299 1378 0 0.5s]"},
            {"(1e)", "(0f0000)", "1 video 1 2 1280 720 15[99 4294967295 299 1378 0 0.5s]"},
            {"ffffffff", "070000000101010101", "1 video 1 2 1280 720 30[99 7 299 1378 0 0.5s]"},
            {"0000003f", "0000003f00000000",
             "1 video 1 2 1280 720 30[99 4294967295 299 1378 0 0s]"},
            {"(63)", "(6300)", "1 video 1 2 1280 720 30[0 4294967295 299 1378 0 0.5s]"},
            {"05(6205)", "05", truncated},
        });
    // Comfort noise is on for the octet 1 and off for 2. The MTU shows 0 because this audio
    // request has no item 5.
    expectParsed(ParseSelected, showSelected,
                 "01(01(#) 02(04)) 03(01(03) 02(01(02) 02(00) 03(01) 04(14))"
                 "03(01(6e) 02(0900) 03(18) 04(0000a040) 06(0d)) 04(01))",
                 {
                     {"", "", "4 audio 3 2 16000 20 1[110 9 24 0 13 5s]"},
                     {"03(01)", "03(07)", "4 audio 3 2 24000 20 1[110 9 24 0 13 5s]"},
                     {"04(01)", "04(02)", "4 audio 3 2 16000 20 0[110 9 24 0 13 5s]"},
                 });
}

TEST(Recording, ListsHaveSeparatorsOnlyBetweenTheirOwnElements) {
    // The prebuffer of 4000 ms is a00f0000 in four octets, and the triggers 1 and 2 together make
    // 3 in eight.
    expectValue(SupportedRecording(4000, 2000, TriggerMotion | TriggerDoorbell),
                "0104a00f0000 02080300000000000000 030b 010100 0206 0104d0070000");
    // Empty items of type 0 stand between the two profiles and between the two sizes, but not
    // between a profile and the level after it, whose types differ.
    expectValue(SupportedVideoRecording({H264Profile::ConstrainedBaseline, H264Profile::Main},
                                        {H264Level::Level31}, {{1920, 1080, 30}, {640, 480, 30}}),
                "012c 010100 020b 010100 0000 010101 020100"
                "030b 01028007 02023804 03011e 0000 030b 01028002 0202e001 03011e");
    // A channel count of 0 is written as 1. Separators appear at two depths: between the
    // configurations and between the rates of the second one.
    expectValue(
        SupportedAudioRecording({{.Channels = 1, .Rates = {AudioRate::KHz16}},
                                 {.Channels = 0, .Rates = {AudioRate::KHz16, AudioRate::KHz24}}}),
        "010e 010100 0209 010101 020100 030101 0000"
        "0113 010100 020e 010101 020100 030101 0000 030102");
}

TEST(Recording, Parse) {
    const auto show = [](const Recording& r) {
        return numbers(r.PrebufferMS, r.Triggers, r.Container, r.FragmentMS, r.VideoCodec,
                       r.Profile, r.Level, r.BitrateKbps, r.IFrameMS, r.Width, r.Height, r.FPS,
                       r.AudioCodec, r.Channels, r.Rate, r.AudioBitrate, r.Constant);
    };
    // These are all the fields but the last, Constant, which each case adds as 1 or 0.
    const std::string read = "4000 3 5 2000 6 1 2 800 3000 1920 1080 30 7 8 4 32";
    // Numbers in the first item are strict: the prebuffer may be neither empty nor nine octets
    // long. The frame rate is lenient, and takes 1e0000 as 30. If several sizes are sent, the
    // first one counts. Without its item 2, the audio bitrate isn't constant.
    expectParsed(
        ParseRecording, show,
        "01(01(a00f0000) 02(0300000000000000) 03(01(05) 02(01(d0070000))))"
        "02(01(06) 02(01(01) 02(02) 03(20030000) 04(b80b0000)) 03(01(8007) 02(3804) 03(1e)))"
        "03(01(07) 02(01(08) 02(01) 03(04) 04(20000000)))",
        {
            {"", "", read + " 1"},
            {"03(1e)", "03(1e0000)", read + " 1"},
            {"03(1e))", "03(1e)) 0000 03(01(8002) 02(e001) 03(0f))", read + " 1"},
            {"02(01) 03(04)", "03(04)", read + " 0"},
            {"03(01(07)", "09(01(07)", malformed},
            {"a00f0000", "", malformed},
            {"a00f0000", "a00f00000000000000", malformed},
            {"01(05)", "01(0500)", malformed},
            {"01(d0070000)", "0104d007", truncated},
        });
}

TEST(SecureVideo, Values) {
    // The second tier has a different number in each field, so that two swapped fields would show.
    // Widths differ as well: the bitrate takes four octets, width and height two, the frame rate
    // one.
    expectValue(SupportedVideoTiers(VideoCodec::H265, 99,
                                    {{1, 1, 3000, 2560, 1440, 20}, {2, 3, 4, 5, 6, 7}}),
                "010102 020163 031a 010401000000 020101 0304b80b0000 0402000a 0502a005 060114 0000"
                "03(01(02000000) 02(03) 03(04000000) 04(0500) 05(0600) 06(07))");
    expectValue(SupportedAudioTiers(AudioCodec::Opus, 110, {{1, 24000, 1, 2, 20, 1}}),
                "010103 02016e 0318 010401000000 0204c05d0000 030101 040102 050114 060101");

    const SensorStream stream{session, 1, 2560, 1440, 20, 3000, 4500};
    const std::string encoded =
        "05(01(#) 02(01) 03(000a) 04(a005) 05(14) 06(b80b0000) 07(94110000))";
    // The same stream twice needs a separator inside the first configuration, and another one
    // stands between the configurations. A configuration without streams has no item 5 at all.
    expectValue(Capabilities(
                    {{2560, 1440, session, 1, 2, {stream, stream}}, {640, 480, session, 3, 4, {}}}),
                "01(01) 02(01(01(01(000a) 02(a005)) 02(#) 03(01) 04(02)" + encoded + "0000" +
                    encoded + ") 0000 01(01(01(8002) 02(e001)) 02(#) 03(03) 04(04)))");

    // No sensors give a value of no octets, not an empty item.
    expectValue(ContributingSensors({}), "");
    expectValue(ContributingSensors({session, session}), "0112 0110# 0000 0112 0110#");
    expectValue(SessionStatus(session, SessionResult::Refused), "0110# 020104");
}

TEST(SecureVideo, ParseStreamingControl) {
    const auto show = [](const StreamingControl& c) {
        return numbers(c.Command, c.Video, c.VideoSSRC, c.Audio, c.AudioSSRC, c.HasAudio);
    };
    // The numbers of video and audio may have one or two octets; three read as 0. For audio such a
    // length also clears HasAudio, whereas a plain 00 leaves it set. An SSRC may be longer, and
    // its low 32 bits count.
    expectParsed(ParseStreamingControl, show, "01(#) 02(02) 03(01) 04(07000000) 05(0300) 06(09)",
                 {
                     {"", "", "2 1 7 3 9 1"},
                     {"02(02)", "02(03)", "3 1 7 3 9 1"},
                     {"03(01)", "03(010000)", "2 0 7 3 9 1"},
                     {"07000000", "08000000ffffffff", "2 1 8 3 9 1"},
                     {"0300", "00", "2 1 7 0 9 1"},
                     {"0300", "030000", "2 1 7 0 9 0"},
                     {"#", "#00", malformed},
                     {"02(02)", "02(0200)", malformed},
                     {"06(09)", "06", truncated},
                 });
}

TEST(WebRTC, EmptyItemsAreLeftOut) {
    const SFrameKey key{{0xaa, 0xbb}, 256};
    // With nothing but a status, only item 4 is written: session, text, candidates and key are
    // left out.
    expectValue(Offer{.Status = OfferStatus::Unavailable}.Encode(), "040102");
    expectValue(Offer{session, "v=0", {{"a", "video", 0}, {"", "", -1}}, OfferStatus::Success, key}
                    .Encode(),
                "01(#) 02('v=0') 03(01('a') 02('video') 03(0000)) 0000 03(01()) 04(00)"
                "05(01(aabb) 02(0001000000000000))");
    // Unlike an offer, this answer writes the session even if it is all zero; only the empty text
    // is left out.
    expectValue(ReofferAnswer({}, "", SessionResult::UnknownSession),
                "01(00000000000000000000000000000000) 03(01)");
    expectValue(ReofferAnswer(session, "v=0", SessionResult::Success, key),
                "01(#) 02('v=0') 03(00) 04(01(aabb) 02(0001000000000000))");
}

TEST(WebRTC, ParseAnswer) {
    const auto show = [](const Answer& answer) {
        std::string text = answer.SDP;
        for (const auto& c : answer.Candidates)
            text += Format(" {}/{}/{}", c.Candidate, c.Mid, c.MLine);
        return text;
    };
    // A text may be empty, but its item must be there. A missing or empty line index reads as -1.
    // Five octets are cut to the low 32 bits, and nine are refused.
    expectParsed(ParseAnswer, show, "01(#) 02('v=0') 03(01('a') 02('m') 03(0100)) 0000 03(01('b'))",
                 {
                     {"", "", "v=0 a/m/1 b//-1"},
                     {"'v=0'", "", " a/m/1 b//-1"},
                     {"0100", "", "v=0 a/m/-1 b//-1"},
                     {"0100", "ffffffff01", "v=0 a/m/4294967295 b//-1"},
                     {"0100", "010000000000000000", malformed},
                     {"02('v=0')", "", malformed},
                     {"01('b')", "02('b')", malformed},
                     {"01('b')", "01", truncated},
                 });
}

// The first candidate fills a fragment exactly: without a separator it would run into the next.
TEST(WebRTC, LongTextsSurviveTheirFragments) {
    // With type and length, 253 octets of text make a value of 255, the most that one fragment
    // holds. A reader joins a full fragment with a following item of the same type. The other
    // texts need several fragments: 300 is 255 + 45, and 600 is 255 + 255 + 90.
    const Offer offer{
        session, std::string(300, 's'), {{std::string(253, 'a')}, {std::string(600, 'b')}}};
    // The offer can be read as an answer because session, text and candidates have the same item
    // types in both.
    const Answer read = ParseAnswer(offer.Encode()).value();
    EXPECT_EQ(read.SDP, offer.SDP);
    ASSERT_EQ(read.Candidates.size(), 2U);
    EXPECT_EQ(read.Candidates[0].Candidate, offer.Candidates[0].Candidate);
    EXPECT_EQ(read.Candidates[1].Candidate, offer.Candidates[1].Candidate);
}

TEST(WebRTC, AskingForSFrame) {
    // Anything but the single octet 2 means no, including a request without any items. The last
    // case leaves a lone type octet inside, which the decoder refuses.
    expectParsed(ParseSolicitOffer, [](bool asks) { return numbers(asks); }, "01(01(02))",
                 {
                     {"", "", "1"},
                     {"01(01(02))", "", "0"},
                     {"02", "00", "0"},
                     {"02", "0100", "0"},
                     {"(02)", "", truncated},
                 });
    const auto show = [](const Reoffer& r) { return Format("{} {}", r.SDP, r.WantsSFrame); };
    expectParsed(ParseReoffer, show, "01(#) 02('v=0') 03(01(01))",
                 {
                     {"", "", "v=0 true"},
                     {"03(01(01))", "", "v=0 false"},
                     {"02('v=0')", "", malformed},
                 });
}

TEST(WebRTC, ParseSessionUpdate) {
    const auto show = [](const SessionUpdate& update) {
        std::string text;
        for (const auto& key : update.Add) text += Format("+{:x}={} ", key.KID, Hex(key.Key));
        for (const uint64_t kid : update.Remove) text += Format("-{:x} ", kid);
        return text;
    };
    // Key numbers have one to eight octets: 030201 is 0x10203, and a ninth octet is refused. The
    // high bit of the eighth must survive, hence 0x8000000000000001. A key may be empty, but its
    // item can't be missing. Additions print first, whatever their place in the request.
    expectParsed(ParseSessionUpdate, show,
                 "01(#) 03(01(030201)) 02(01(aa) 02(0100000000000080)) 0000 02(01() 02(07))",
                 {
                     {"", "", "+8000000000000001=aa +7= -10203 "},
                     {"030201", "", malformed},
                     {"01(aa)", "", malformed},
                     {"0080", "008000", malformed},
                 });
}

TEST(WebRTC, ParseControl) {
    const auto show = [](const WebRTCControl& control) { return numbers(control.Command); };
    // Only the low octet of the command counts, so 010203 is 1.
    expectParsed(ParseWebRTCControl, show, "01(#) 02(01)",
                 {
                     {"", "", "1"},
                     {"02(01)", "02(010203)", "1"},
                     {"02(01)", "02()", malformed},
                     {"#", "", malformed},
                 });
}

}  // namespace
}  // namespace tarnwel::camera
