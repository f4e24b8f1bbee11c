/*
 * Builds services from sample nodes and compares each with one line of expected text. That line
 * holds name, port, TXT entries and subtypes in their order, so the tests fix the order as well as
 * the content. Nothing is sent over a network.
 */
#include "matter/advertise/advertise.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace tarnwel::advertise {
namespace {

std::string show(const mdns::Service& service) {
    return Format("{}:{} {} {}", service.InstanceName().String(), service.Port,
                  ListText(service.TXT), ListText(service.Subtypes));
}

TEST(Node, WhileItCanBeCommissioned) {
    // The first node has both vendor and product. The second has a product alone, which must leave
    // no trace. The third has a vendor alone and an active interval above the hour, which must
    // come out as 3600000.
    const struct {
        Node node;
        Commissioning window;
        const char* want;
    } cases[] = {
        {{.Instance = "0011223344556677",
          .Port = 5540,
          .VendorID = 0xfff1,
          .ProductID = 0x8000,
          .DeviceType = 14},
         {1, 3840},
         "0011223344556677._matterc._udp.local.:5540 [D=3840 VP=65521+32768 CM=1 DT=14] "
         "[_V65521 _T14 _S15 _L3840 _CM]"},
        {{.Instance = "I", .ProductID = 1},
         {2, 255},
         "I._matterc._udp.local.:0 [D=255 CM=2] [_S0 _L255 _CM]"},
        {{.Instance = "I",
          .VendorID = 1,
          .DeviceName = "Tarnwel",
          .RotatingID = "AB",
          .PairingHint = 33,
          .PairingInstruction = "press",
          .Params = {.IdleInterval = 500, .ActiveInterval = 4000000, .ActiveThreshold = 4000}},
         {1, 4095},
         "I._matterc._udp.local.:0 [D=4095 VP=1 CM=1 DN=Tarnwel RI=AB PI=press PH=33 SAI=3600000 "
         "SII=500 SAT=4000] [_V1 _S15 _L4095 _CM]"},
    };
    for (const auto& c : cases) EXPECT_EQ(show(c.node.Service(c.window)), c.want);
}

TEST(Node, OnAFabric) {
    // The vendor is set but must not show up: the service on a fabric carries only the session
    // parameters.
    const Node node{
        .Port = 5540,
        .VendorID = 1,
        .Params = {.IdleInterval = 500, .ActiveInterval = 300, .ActiveThreshold = 4000}};
    EXPECT_EQ(show(node.Service(Operational{0xab, 1})),
              "00000000000000AB-0000000000000001._matter._tcp.local.:5540 "
              "[SII=500 SAI=300 SAT=4000] [_I00000000000000AB]");
}

}  // namespace
}  // namespace tarnwel::advertise
