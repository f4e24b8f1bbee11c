/*
 * Checks which services validate() accepts, with the exact error texts, and which addresses of an
 * interface are offered to other hosts.
 */
#include "platform/mdns/service.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::mdns {
namespace {

// A TXT entry of 255 bytes just passes, while a label of 64 is one too long. In the last case
// "küchen=a" is 8 characters but 9 bytes, so the quoted start must count characters.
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

// Four of the seven addresses drop out. fe80::1%7 stays but loses its zone, and the order is kept.
TEST(Host, NamesAndAddresses) {
    EXPECT_EQ(HostFromMAC(kit::FromHex("0242ac110002")), "0242AC110002");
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
