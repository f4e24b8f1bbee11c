/*
 * Checks the TLV form of the messages against octets written out in hex, in both directions, and
 * then the session parameters and status reports that go with them. The reading tests are tables:
 * read decodes a case and turns the outcome, be it a message or an error, into one line of text to
 * compare. Since the errors differ in their text, the tables also pin down which check answers
 * first when a message has more than one fault.
 */
#include "matter/pase/message.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/octets.h"

namespace tarnwel::pase {
namespace {

using kit::FromHex;

// The 32 octets count up from 00 to 1f, so one that is lost or out of place shows in what is
// written.
const std::string random32 = "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";
const std::string paramsHex =  // DefaultParams with the tag 5
    "3505 2501f401 25022c01 2503a00f 240416 24050c 260600000701 240701 18";

std::string text(const SessionParams& p) {
    return Format("{} {} {} {} {} {:#x} {}", p.IdleInterval, p.ActiveInterval, p.ActiveThreshold,
                  p.DataModelRevision, p.InteractionModelRevision, p.SpecificationVersion,
                  p.MaxPathsPerInvoke);
}

std::string text(const pbkdfParamRequest& request) {
    return Format("session {} passcode {} known {} params {}", request.InitiatorSessionID,
                  request.PasscodeID, request.HasPBKDFParameters,
                  request.Params ? text(*request.Params) : "none");
}

std::string text(const pbkdfParamResponse& response) {
    return Format("session {} pbkdf {}", response.ResponderSessionID,
                  response.Pbkdf
                      ? Format("{} {}", response.Pbkdf->Iterations, Hex(response.Pbkdf->Salt))
                      : "none");
}

// Gives the error's text in place of the message's, so that good and bad input can share a table.
template <class Message>
std::string read(const std::string& octets) {
    const auto message = Message::Unmarshal(FromHex(octets));
    return message ? text(*message) : message.error().Text();
}

TEST(Request, Read) {
    // Opens the message and gives field 1. What follows, up to the closing 18, is left to the
    // cases.
    const std::string start = "15 300120" + random32;
    std::string deep = "3609";
    // Field 9 opens an array, with 1000 lists nested in it. The 1001 ends close them all, so the
    // message is complete and only its depth can be at fault.
    for (int i = 0; i < 1000; i++) deep += "17";
    for (int i = 0; i < 1001; i++) deep += "18";
    // Numbers are little-endian: 3412 is session 0x1234, or 4660, and 00000100 is 65536, one more
    // than 16 bits can hold. The repeated field 2 is reported although fields 3 and 4 are missing
    // too, since repetitions are looked for before the fields are read.
    const struct {
        const char* name;
        std::string octets;
        const char* want;
    } cases[] = {
        {"least", start + "240207 240300 2804 18", "session 7 passcode 0 known false params none"},
        {"all", start + "250234 12 240301 2904" + paramsHex + "18",
         "session 4660 passcode 1 known true params 500 300 4000 22 12 0x1070000 1"},
        {"unknown members", start + "240207 240300 2804 240901 c4010002000300 04 18",
         "session 7 passcode 0 known false params none"},
        {"unknown member that nests deeply", start + "240207 240300 2804" + deep + "18",
         "pase: tlv: malformed message: nested too deeply"},
        {"nothing", "", "pase: end of input"},
        {"cut short", start + "240207", "pase: unexpected end of input"},
        {"not a structure", "1618", "pase: malformed message"},
        {"with a tag", "350118", "pase: malformed message"},
        {"with a tag and no end", "3501", "pase: malformed message"},
        {"something behind", start + "240207 240300 2804 18 00",
         "pase: data after the message structure"},
        {"repeated", start + "240207 240207 18", "pase: field 2 repeated"},
        {"repeated and cut short", start + "240207 240207", "pase: unexpected end of input"},
        {"short random", "15 30011f" + random32.substr(2) + "240207 240300 2804 18",
         "pase: field 1 is not a 32-byte octet string"},
        {"signed session", start + "200207 240300 2804 18",
         "pase: field 2 is not an unsigned integer up to 65535"},
        {"session too large", start + "260200000100 240300 2804 18",
         "pase: field 2 is not an unsigned integer up to 65535"},
        {"no passcode ID", start + "240207 2804 18", "pase: field 3 missing"},
        {"no truth value", start + "240207 240300 18", "pase: field 4 is not a boolean"},
        {"parameters of another type", start + "240207 240300 2804 240501 18",
         "pase: malformed message"},
        {"repeated in the parameters", start + "240207 240300 2804 3505 240101 240101 18 18",
         "pase: field 1 repeated"},
        {"parameter too large", start + "240207 240300 2804 3505 260300000100 18 18",
         "pase: field 3 is not an unsigned integer up to 65535"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(read<pbkdfParamRequest>(c.octets), c.want) << c.name;
    }
}

TEST(Response, Read) {
    // Has no field 4, so closing it at once makes the response to a commissioner that knows the
    // parameters already.
    const std::string start = "15 300120" + random32 + "300220" + random32 + "240307";
    // e803 is 0x03e8, or 1000. A salt that is missing or is text gives the general error without a
    // field number, because pbkdfIn looks at it by itself.
    const struct {
        const char* name;
        std::string octets;
        const char* want;
    } cases[] = {
        {"known parameters", start + "18", "session 7 pbkdf none"},
        {"parameters", start + "3504 2501e803 300202abcd 18 18", "session 7 pbkdf 1000 abcd"},
        {"no count", start + "3504 300202abcd 18 18", "pase: field 1 missing"},
        {"no salt", start + "3504 2501e803 18 18", "pase: malformed message"},
        {"text as salt", start + "3504 2501e803 2c0202abcd 18 18", "pase: malformed message"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(read<pbkdfParamResponse>(c.octets), c.want) << c.name;
    }
}

TEST(Messages, Written) {
    const nonce random = kit::ArrayFromHex<32>(random32);
    // Decoding and encoding again drops the spaces, which only group the fields for the eye.
    const auto hex = [](const std::string& text) { return Hex(FromHex(text)); };
    // The passcode ID 0 and the false flag are written out, unlike session parameters that are
    // zero.
    EXPECT_EQ(kit::Show(pbkdfParamRequest{random, 7, 0, false, DefaultParams}.Marshal()),
              hex("15 300120" + random32 + "240207 240300 2804" + paramsHex + "18"));
    // The empty Params leave no trace, not even an empty field 5. The count 1000 needs two octets
    // and gets no more.
    EXPECT_EQ(
        kit::Show(pbkdfParamResponse{random, random, 7, {{1000, {0xab}}}, {}}.Marshal()),
        hex("15 300120" + random32 + "300220" + random32 + "240307 3504 2501e803 300201ab 18 18"));
    EXPECT_EQ(kit::Show(pake3{random}.Marshal()), hex("15 300120" + random32 + "18"));
}

TEST(SessionParams, OfOtherMessages) {
    const auto in = [](const std::string& octets) {
        const auto node = tlv::Decode(FromHex(octets));
        const auto params = ParseSessionParams(*node);
        return params ? text(*params) : params.error().Text();
    };
    EXPECT_EQ(in(paramsHex), "500 300 4000 22 12 0x1070000 1");
    EXPECT_EQ(in("1518"), "0 0 0 0 0 0x0 0");
    // Here nothing checks for repetitions, as decode and paramsIn do for a message: the first
    // value of field 1 counts.
    EXPECT_EQ(in("15 240101 240102 18"), "1 0 0 0 0 0x0 0");
    EXPECT_EQ(in("15 260300000100 18"), "pase: field 3 is not an unsigned integer up to 65535");
    // A list is valid TLV, but not a structure.
    EXPECT_EQ(in("1718"), "pase: malformed message");
}

TEST(StatusReport, Read) {
    // Two octets for the general code, four for the protocol and two for the protocol's own code,
    // each little-endian: 0200 is 2.
    const auto failure = StatusReport::Unmarshal(FromHex("0100 00000000 0200"));
    ASSERT_TRUE(failure);
    EXPECT_EQ(failure->Text(), "pase: status general=1 protocol=0x0 code=0x0002");
    EXPECT_FALSE(failure->Success());
    // Eight octets are the shortest report, and all zeros mean success; seven are too few.
    EXPECT_TRUE(StatusReport::Unmarshal(Bytes(8))->Success());
    EXPECT_EQ(StatusReport::Unmarshal(Bytes(7)).error().Text(), "pase: malformed message");
    EXPECT_EQ(Hex(FailureReply(InvalidParameter).Payload), "0100000000000200");
}

}  // namespace
}  // namespace tarnwel::pase
