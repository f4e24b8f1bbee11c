/*
 * Compares the complete log line for a range of events: acknowledgements, resends, other
 * protocols, broken payloads and the hidden location. Each case gives its payload in hex, which
 * the loop decodes and puts into a copy of the event.
 */
#include "cmd/tarnwel-server/trace.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

TEST(Trace, Lines) {
    const net::Endpoint hub = *net::Endpoint::Parse("192.0.2.7:5540");
    // ProtocolID keeps its default here, and the expected "ack" needs that to be 0, the secure
    // channel.
    const transport::TraceEvent ack{.Peer = hub,
                                    .SessionID = 7,
                                    .ExchangeID = 12,
                                    .Initiator = true,
                                    .Opcode = 0x10,
                                    .Counter = 99,
                                    .Ack = 1234};
    const transport::TraceEvent invoke{.Sent = true,
                                       .Retransmitted = true,
                                       .Peer = hub,
                                       .SessionID = 7,
                                       .ExchangeID = 12,
                                       .ProtocolID = 1,
                                       .Opcode = 8,
                                       .Counter = 100,
                                       .NeedsAck = true};
    // Makes a received duplicate whose session, exchange and counter stay at their defaults, to
    // match the common start in `from`.
    const auto of = [&](uint16_t protocol, uint8_t opcode) {
        return transport::TraceEvent{
            .Duplicate = true, .Peer = hub, .ProtocolID = protocol, .Opcode = opcode};
    };
    const std::string from = "trace <- 192.0.2.7:5540 s=0 x=0 c=0 dup ";
    // In the last two cases the bytes 00fcf1ff are 0xFFF1FC00 with the lowest byte first. These
    // cases differ in one byte, 16 against 17, which is attribute 22 against 23: the first message
    // is hidden as a whole, the second is shown with its numbers.
    const struct {
        const char* name;
        transport::TraceEvent event;
        const char* payload;
        std::string want;
    } cases[] = {
        {"acknowledgement", ack, "", "trace <- 192.0.2.7:5540 s=7 x=12i c=99 ack=1234 ack"},
        {"sent again", invoke, "1524 00 01 2c 01 02 6869 18",
         "trace -> 192.0.2.7:5540 s=7 x=12 c=100 resend R InvokeRequest "
         "{0:uint(0x1) 1:string[2]}"},
        {"secure channel", of(0, 0x30), "15 18", from + "SecureChannel 0x30"},
        {"unknown opcode", of(1, 0x0B), "", from + "IM 0xb"},
        {"cut short", of(1, 5), "1524",
         from + "ReportData (2 bytes: tlv: malformed message: unexpected end of input)"},
        {"another protocol", of(2, 4), "1518", from + "protocol 0x2 opcode 0x4 (2 bytes)"},
        // Write attribute 22 of the helper's settings, and then the next attribute.
        {"location", of(1, 6), "15 3602 15 3701 2402 01 2603 00fcf1ff 2404 16 18 2402 09 18 18 18",
         from + "WriteRequest (the home's location, not shown)"},
        {"other setting", of(1, 6),
         "15 3602 15 3701 2402 01 2603 00fcf1ff 2404 17 18 2402 09 18 18 18",
         from + "WriteRequest {2:[{1:(2:uint(0x1) 3:uint(0xfff1fc00) 4:uint(0x17)) "
                "2:uint(0x9)}]}"},
    };
    for (const auto& c : cases) {
        // The bytes stay in a local until trace has returned.
        const auto payload = kit::FromHex(c.payload);
        auto event = c.event;
        event.Payload = payload;
        std::string line;
        // The logger assigns instead of appending, so only the last line of a call would be
        // compared.
        trace([&](const std::string& text) { line = text; }, event);
        EXPECT_EQ(line, c.want) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel
