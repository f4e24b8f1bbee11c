#include "platform/mdns/service.h"

#include <gtest/gtest.h>

#include "platform/mdns/host.h"
#include "tests/kit/octets.h"

namespace tarnwel::mdns {
namespace {

Node node() {
    Node node;
    node.Instance = "0011223344556677";
    node.Host = "0242AC110002";
    node.Discriminator = 3840;
    node.VendorID = 0xfff1;
    node.ProductID = 0x8000;
    node.CommissioningMode = 1;
    node.DeviceType = 14;
    return node;
}

std::string subtypes(const Node& node) {
    std::string text;
    for (const auto& name : node.Subtypes()) {
        EXPECT_TRUE(Name(std::vector(name.Labels.begin() + 1, name.Labels.end()))
                        .Equal({"_sub", "_matterc", "_udp", "local"}));
        text += name.Labels[0] + " ";
    }
    return text;
}

TEST(Node, TextsAndSubtypes) {
    const struct {
        const char* name;
        std::function<void(Node&)> change;
        const char* texts;
        const char* subtypes;
    } cases[] = {
        {"usual", [](Node&) {}, "[D=3840 VP=65521+32768 CM=1 DT=14]",
         "_V65521 _T14 _S15 _L3840 _CM "},
        {"closed, and little to say",
         [](Node& node) {
             node.CommissioningMode = 0;
             node.VendorID = 0;
             node.DeviceType = 0;
         },
         "[D=3840 CM=0]", "_S15 _L3840 "},
        {"all",
         [](Node& node) {
             node.ProductID = 0;
             node.ShortDiscriminator = 3;
             node.DeviceName = "Tarnwel";
             node.RotatingID = "AB";
             node.PairingHint = 33;
             node.PairingInstruction = "press";
             node.IdleInterval = 500;
             node.ActiveInterval = 4000000;
             node.ActiveThreshold = 4000;
         },
         "[D=3840 VP=65521 CM=1 DT=14 DN=Tarnwel RI=AB PI=press PH=33 SAI=3600000 SII=500 "
         "SAT=4000]",
         "_V65521 _T14 _S3 _L3840 _CM "},
    };
    for (const auto& c : cases) {
        Node changed = node();
        c.change(changed);
        EXPECT_EQ(ListText(changed.TXT()), c.texts) << c.name;
        EXPECT_EQ(subtypes(changed), c.subtypes) << c.name;
    }
}

TEST(Node, WhatCanBeAdvertised) {
    const struct {
        std::function<void(Node&)> change;
        const char* want;
    } cases[] = {
        {[](Node& node) { node.Host = ""; }, "mdns: instance and host names are required"},
        {[](Node& node) { node.Discriminator = 4095; }, "ok"},
        {[](Node& node) { node.Discriminator = 4096; }, "mdns: discriminator is 12 bits"},
        {[](Node& node) { node.ShortDiscriminator = 15; }, "ok"},
        {[](Node& node) { node.ShortDiscriminator = 16; }, "mdns: short discriminator is 4 bits"},
        {[](Node& node) { node.CommissioningMode = 3; }, "mdns: commissioning mode is 0, 1 or 2"},
        {[](Node& node) { node.CommissioningMode = -1; }, "mdns: commissioning mode is 0, 1 or 2"},
        {[](Node& node) { node.Instance = std::string(63, 'a'); }, "ok"},
        {[](Node& node) { node.Instance = std::string(64, 'a'); },
         "mdns: instance or host name too long"},
        {[](Node& node) { node.DeviceName = std::string(252, 'a'); }, "ok"},
        {[](Node& node) { node.DeviceName = std::string(253, 'a'); },
         "mdns: TXT entry \"DN=aaaaa\"... over 255 bytes"},
    };
    for (const auto& c : cases) {
        Node changed = node();
        c.change(changed);
        EXPECT_EQ(kit::Show(changed.validate()), c.want);
    }
}

TEST(Operational, Names) {
    const Operational fabric{0xab, 1};
    EXPECT_EQ(fabric.InstanceName().String(),
              "00000000000000AB-0000000000000001._matter._tcp.local.");
    EXPECT_EQ(fabric.Subtype().String(), "_I00000000000000AB._sub._matter._tcp.local.");
    Node all = node();
    all.IdleInterval = 500;
    all.ActiveInterval = 300;
    all.ActiveThreshold = 4000;
    EXPECT_EQ(ListText(all.mrpTXT()), "[SII=500 SAI=300 SAT=4000]");
}

TEST(Service, WhatCanBeAdvertised) {
    const Name hap{"_hap", "_tcp", "local"};
    const struct {
        Service service;
        const char* want;
    } cases[] = {
        {{"Lamp 1.2", hap, 80, {std::string(255, 'a')}}, "ok"},
        {{"", hap, 80, {}}, "mdns: a service needs an instance, a type and a port"},
        {{"Lamp", hap, 0, {}}, "mdns: a service needs an instance, a type and a port"},
        {{"Lamp", {"_hap", "local"}, 80, {}},
         "mdns: a service needs an instance, a type and a port"},
        {{std::string(64, 'a'), hap, 80, {}}, "mdns: service instance name too long"},
        {{"Lamp", hap, 80, {"küchen=" + std::string(255, 'a')}},
         "mdns: TXT entry \"küchen=a\"... over 255 bytes"},
    };
    for (const auto& c : cases) EXPECT_EQ(kit::Show(c.service.validate()), c.want);
}

TEST(Host, NamesAndAddresses) {
    EXPECT_EQ(HostFromMAC(kit::FromHex("0242ac110002")), "0242AC110002");
    EXPECT_EQ(RandomInstance(Bytes(8)), "0000000000000000");
    net::Interface interface;
    for (const auto* text :
         {"127.0.0.1", "10.0.0.7", "fe80::1%7", "224.0.0.1", "::1", "::", "fd00::1"}) {
        interface.Addresses.push_back({*net::Address::Parse(text), 24});
    }
    std::vector<std::string> texts;
    for (const auto& address : InterfaceAddrs(interface)) texts.push_back(address.Text());
    EXPECT_EQ(ListText(texts), "[10.0.0.7 fe80::1 fd00::1]");
}

}  // namespace
}  // namespace tarnwel::mdns
