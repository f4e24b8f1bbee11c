#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/discover/scan.h"

namespace tarnwel::discover {
namespace {

net::Address ip(std::string_view text) { return *net::Address::Parse(text); }

mdns::Instance service(const std::string& type, const std::string& name,
                       std::vector<std::string> txt = {}, std::string_view address = "10.0.0.7") {
    // The IPv6 address comes first on purpose: an entry must still show the IPv4 one.
    return {.Name = {name, type, "_tcp", "local"},
            .Type = {type, "_tcp", "local"},
            .TXT = std::move(txt),
            .Addrs = {ip("fe80::7"), ip(address)}};
}

// Covers the edge cases of Hints as well: a prefix given twice in different case, where Bell has
// to win over Latecomer, a type with ".local" at its end, and brands without a driver.
Hints makers() {
    Hints hints;
    hints.AddBrand("90:48:6C", "Bell", "bell");
    hints.AddBrand("90:48:6c", "Latecomer", "late");
    hints.AddBrand("00:07:a6", "Dimmer", "");
    hints.AddService("_esphomelib._tcp", "Garage", "garage");
    hints.AddService("_sun._tcp.local", "Sun", "sun");
    hints.AddService("_miio._udp", "Broom", "");
    return hints;
}

std::string classified(const Scan& scan, const Ours& ours = {}) {
    std::string text;
    for (const auto& entry : Classify(scan, ours, makers())) {
        text += Format("{}{} {} {}", text.empty() ? "" : "\n", entry.Short(), entry.Addr,
                       ListText(entry.Sources));
    }
    return text;
}

TEST(Classify, Services) {
    // Each field decides at least one case below. The fabric is a number while the node is text,
    // so "0000000000000abc-02" is on our fabric without being our node.
    const Ours ours{.HAPIDs = {"11:22:33:44:55:AB"},
                    .Fabrics = {0xabc},
                    .MatterNodes = {"0000000000000ABC-0000000000000001"},
                    .Discriminator = "3840",
                    .Addresses = {ip("10.0.0.2")},
                    .Accounts = {"sun"}};
    const struct {
        mdns::Instance instance;
        const char* want;
    } cases[] = {
        {service("_hap", "Plug", {"id=aa:bb", "sf=1", "ci=7", "md=P|1"}),
         "hap outlet||P/1|pair-directly|hap:AA:BB"},
        {service("_hap", "Plug", {"id=a", "SF=5", "ci=16"}), "hap|||pair-directly|hap:A"},
        {service("_hap", "Plug", {"id=a", "sf=4"}), "hap|||in-home|hap:A"},
        {service("_hap", "Plug", {"id=a"}), "hap|||in-home|hap:A"},
        {service("_hap", "Plug", {"sf="}), "hap|||in-home|hap:Plug"},
        {service("_hap", "Plug"), ""},
        {service("_hap", "Us", {"id=11:22:33:44:55:ab", "sf=1"}),
         "hap|Tarnwel||bridged|hap:11:22:33:44:55:AB"},
        {service("_matter", "0000000000000abc-0000000000000001"), ""},
        {service("_matter", "0000000000000abc-02"), "matter|||in-home|matter:0000000000000ABC-02"},
        {service("_matter", "abcx-02"), "matter|||other-home|matter:ABCX-02"},
        {service("_matter", "abc"), "matter|||other-home|matter:ABC"},
        {service("_HAP", "Plug", {"id=a", "sf=1"}), "hap|||pair-directly|hap:A"},
        {service("_matterc", "us", {"D=3840"}, "10.0.0.2"), ""},
        {service("_matterc", "b", {"D=3841"}, "10.0.0.2"), "matterc|||pair-directly|matterc:B"},
        {service("_matterc", "c", {"D=3840"}), "matterc|||pair-directly|matterc:C"},
        {service("_matterc", "f00d", {"DN=Lamp", "VP=1+2"}),
         "matterc||VP 1+2|pair-directly|matterc:F00D"},
        {service("_googlecast", "Cast-1", {"fn=Den", "md=Stick"}),
         "googlecast|Google Cast|Stick|unsupported|googlecast:cast-1"},
        {service("_esphomelib", "door"), "esphomelib|ESPHome||needs-account|esphomelib:door"},
        {service("_sun", "roof"), "sun|Sun||can-bridge|sun:roof"},
        {service("_miio", "hall"), "miio|Broom||unsupported|miio:hall"},
    };
    for (const auto& c : cases) {
        const auto entries = Classify({.MDNS = {c.instance}}, ours, makers());
        EXPECT_EQ(entries.empty() ? "" : entries[0].Short(), c.want);
    }
}

TEST(Classify, WhatComesFromOneAddressJoinsItsHomeKitEntry) {
    EXPECT_EQ(classified({.MDNS = {service("_sun", "roof"), service("_hap", "B", {"id=a", "sf=0"}),
                                   service("_matterc", "a")},
                          .SSDP = {{.From = ip("10.0.0.7")}, {.From = ip("10.0.0.9"), .ST = "tv"}},
                          .Neighbors = {{ip("10.0.0.7"), "02:00:00:00:00:07"},
                                        {ip("10.0.0.8"), "02:00:00:00:00:08"}}}),
              "matterc|||pair-directly|matterc:A 10.0.0.7 [mdns:matterc]\n"
              "hap|Sun||in-home|hap:A 10.0.0.7 [mdns:hap mdns:sun ssdp arp]\n"
              "ssdp|||unsupported|ip:10.0.0.9 10.0.0.9 [ssdp]");
}

TEST(Classify, Neighbors) {
    const std::string bell = "90:48:6c:00:00:01";
    const struct {
        std::string mac;
        Ours ours;
        const char* want;
    } cases[] = {
        {bell, {}, "arp|Bell||needs-account"},
        {bell, {.Accounts = {"bell"}}, "arp|Bell||can-bridge"},
        {bell, {.Whole = {"bell"}}, "arp|Bell||bridged"},
        {"00:07:a6:00:00:01", {}, "arp|Dimmer||unsupported"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(
            classified({.Neighbors = {{ip("fe80::7"), c.mac}, {ip("10.0.0.7"), c.mac}}}, c.ours),
            Format("{}|mac:{} 10.0.0.7 [arp]", c.want, c.mac));
    }

    const Scan waiting{.MDNS = {service("_hap", "Valve", {"id=a", "sf=1", "md=V"})},
                       .Neighbors = {{ip("10.0.0.7"), bell}}};
    // The bell driver has no account here, but that must not hide that the valve can be paired at
    // once.
    EXPECT_EQ(classified(waiting), "hap|Bell|V|pair-directly|hap:A 10.0.0.7 [mdns:hap arp]");
    // A known device overrides brand, kind and status. It has no model of its own, so the "V" from
    // the TXT record stays.
    EXPECT_EQ(classified(waiting, {.Devices = {{bell, {.Brand = "Water", .Kind = "Shutoff"}}}}),
              "Shutoff|Water|V|bridged|hap:A 10.0.0.7 [mdns:hap arp account]");
}

TEST(Table, IsSortedByNameCutByCharactersAndHarmlessToTerminals) {
    const auto entries =
        Classify({.MDNS = {service("_airplay", "Zürichs längster Lautsprecher", {"model=A1"}),
                           service("_hue", "a\x1b[2J\n\xff", {}, "10.0.0.8")}},
                 {}, {});
    // The long name has 29 characters for 28 columns, so 27 and the ellipsis remain; counted in
    // bytes, its umlauts would cut it sooner. In the other name the escape, the newline and the
    // invalid byte each become one replacement character, which keeps the row on one line and the
    // columns straight.
    EXPECT_EQ(Table(entries),
              "STATUS         NAME                         BRAND              "
              "KIND                   ADDRESS          MODEL\n"
              "unsupported    a�[2J��                      Philips Hue        "
              "hue                    10.0.0.8         \n"
              "unsupported    Zürichs längster Lautsprech…                    "
              "airplay                10.0.0.7         A1\n");
}

}  // namespace
}  // namespace tarnwel::discover
