/*
 * A table of datagrams checks the parser, and a fake device on an interface made for the test
 * checks the search. The device answers the one search three times, and only its second answer may
 * come out.
 */
#include "internal/discover/scan.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "base/thread.h"
#include "platform/net/udp.h"
#include "tests/kit/interface.h"

namespace tarnwel::discover {
namespace {

TEST(SSDP, Parse) {
    // `want` joins the three headers with "|", so a missing one leaves its place empty, as in
    // "|a|". The first case also shows that names match in either case and that values are
    // trimmed.
    const struct {
        const char* datagram;
        const char* want;
    } cases[] = {
        {"HTTP/1.1 200 OK\r\nSERVER: TV/1 \r\nst:a:b\r\nUsn: u\r\nEXT:\r\n\r\n", "TV/1|a:b|u"},
        {"HTTP/1.0 200\nST: a\n\nbody", "|a|"},
        {"HTTP/1.1 404 Not Found\r\n\r\n", "unusable"},
        {"NOTIFY * HTTP/1.1\r\n\r\n", "unusable"},
        {"HTTP/1.1 200 OK\r\nST: cut\r\n", "unusable"},
        {"", "unusable"},
    };
    for (const auto& c : cases) {
        const auto got = ParseSSDP(c.datagram, {});
        EXPECT_EQ(got ? Format("{}|{}|{}", got->Server, got->ST, got->USN) : "unusable", c.want);
    }
}

// No route leads to the multicast group here: the search leaves only because it names the
// interface.
TEST(SSDP, AsksOnTheInterfaceAndKeepsTheFirstUsableAnswerOfASender) {
    const kit::Interface home("home0");
    SystemClock clock;
    const auto context = Context::Root(clock);
    const auto device = *net::UdpSocket::Open({.Bind = {net::Address::Any4(), 1900}});
    // The device joins the group before the search is sent, so the datagram waits in its socket
    // even if the thread isn't receiving yet.
    ASSERT_TRUE(device->Join(*net::Address::Parse("239.255.255.250"), home.Index));
    const Thread answering("device", [&] {
        Bytes buffer(200);
        const auto question = device->Receive(Scope(context, std::chrono::seconds(10)), buffer);
        ASSERT_TRUE(question);
        // Five lines of 21, 28, 22, 7 and 14 bytes, and the blank line of 2.
        EXPECT_EQ(question->Length, 94U);
        for (const auto* answer :
             {"HTTP/1.1 404 No\r\n\r\n", "HTTP/1.1 200 OK\r\nST: first\r\n\r\n",
              "HTTP/1.1 200 OK\r\nST: second\r\n\r\n"}) {
            EXPECT_TRUE(device->Send(AsBytes(answer), question->From));
        }
    });
    const auto answers = SSDP(context, home.Name, std::chrono::seconds(2));
    ASSERT_TRUE(answers);
    ASSERT_EQ(answers->size(), 1U);
    EXPECT_EQ(answers->front().From.Text() + " " + answers->front().ST, "10.7.0.1 first");
}

}  // namespace
}  // namespace tarnwel::discover
