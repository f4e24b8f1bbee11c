/*
 * Tests zones by the packets they make. The fixture holds the advertised input, the tests change
 * it, and build() makes a new zone from its present state. ask() sends a query to such a zone, and
 * show() parses the packets back into text, so the expected strings cover packing and parsing as
 * well as the choice of records.
 */
#include "platform/mdns/zone.h"

#include <gtest/gtest.h>

#include "platform/mdns/show_test.h"
#include "tests/kit/octets.h"

namespace tarnwel::mdns {
namespace {

const Name hap{"_hap", "_tcp", "local"};

// Starts with two addresses and no services. IPv6 comes first on purpose of contrast:
// announcements keep this order, while additional records list A before AAAA, as additionalTo()
// looks them up.
class Zone : public testing::Test {
protected:
    Zone() {
        what.host = "H";
        for (const auto* address : {"fd00::1", "10.0.0.7"}) {
            what.addresses.push_back(*net::Address::Parse(address));
        }
    }

    // Takes the zone straight out of the result, so the input must be valid. The test of refusals
    // calls make() itself.
    zone build() const { return *zone::make(what); }

    static std::string show(const std::vector<Bytes>& packets) {
        std::string text;
        for (const auto& packet : packets) {
            // The prefix is needed because the member show() hides the functions of the namespace.
            // The added line break leaves an empty line after each packet, which shows where one
            // ends.
            text += mdns::show(Response::Parse(packet)) + "\n";
        }
        return text;
    }

    // With the default port the sender counts as a multicast DNS host. Another one, such as 40000,
    // makes it a plain client, whose reply repeats the ID 9.
    std::string ask(const std::vector<Question>& questions, uint16_t port = Port) const {
        const auto reply =
            build().answer(BrowseQuery(9, questions), {net::Address::Loopback4(), port});
        return (reply.unicast ? "unicast\n" : "") + show(reply.packets);
    }

    advertised what;
    // Refers to an entry of the map, which stays in place when a test adds another owner. It has
    // to be declared after `what`, which it uses.
    std::vector<Service>& services = what.services["owner"];
};

// Web comes first although it is added last, because the map sorts "another" before "owner".
// Door's type differs from Lamp's only in case, so it gets no enumeration record of its own but
// keeps its spelling.
TEST_F(Zone, AnnouncesEachServiceWithItsHost) {
    services = {{"Lamp", hap, 80, {"c#=1", "sf=0"}, {"_L1", "_CM"}},
                {"Door", {"_HAP", "_tcp", "local"}, 81, {}}};
    what.services["another"] = {{"Web", {"_http", "_tcp", "local"}, 82, {}}};
    EXPECT_EQ(show(build().announcement(false)),
              "_services._dns-sd._udp.local. PTR 120 _http._tcp.local.\n"
              "_http._tcp.local. PTR 120 Web._http._tcp.local.\n"
              "Web._http._tcp.local. SRV 120! H.local.:82\n"
              "Web._http._tcp.local. TXT 4500! \"\\x00\"\n"
              "H.local. AAAA 120! fd00::1\n"
              "H.local. A 120! 10.0.0.7\n"
              "\n"
              "_services._dns-sd._udp.local. PTR 120 _hap._tcp.local.\n"
              "_hap._tcp.local. PTR 120 Lamp._hap._tcp.local.\n"
              "_services._dns-sd._udp.local. PTR 120 _L1._sub._hap._tcp.local.\n"
              "_L1._sub._hap._tcp.local. PTR 120 Lamp._hap._tcp.local.\n"
              "_services._dns-sd._udp.local. PTR 120 _CM._sub._hap._tcp.local.\n"
              "_CM._sub._hap._tcp.local. PTR 120 Lamp._hap._tcp.local.\n"
              "Lamp._hap._tcp.local. SRV 120! H.local.:80\n"
              "Lamp._hap._tcp.local. TXT 4500! \"\\x04c#=1\\x04sf=0\"\n"
              "H.local. AAAA 120! fd00::1\n"
              "H.local. A 120! 10.0.0.7\n"
              "\n"
              "_HAP._tcp.local. PTR 120 Door._HAP._tcp.local.\n"
              "Door._HAP._tcp.local. SRV 120! H.local.:81\n"
              "Door._HAP._tcp.local. TXT 4500! \"\\x00\"\n"
              "H.local. AAAA 120! fd00::1\n"
              "H.local. A 120! 10.0.0.7\n"
              "\n");
}

TEST_F(Zone, WithNothingElseAnnouncesTheHost) {
    EXPECT_EQ(show(build().announcement(true)),
              "H.local. AAAA 0! fd00::1\nH.local. A 0! 10.0.0.7\n\n");
    // Without addresses there is nothing left to say, and no packet is made rather than an empty
    // one.
    what.addresses.clear();
    EXPECT_EQ(show(build().announcement(false)), "");
}

TEST_F(Zone, Answers) {
    services = {{"Lamp", hap, 80, {}}, {"Door", hap, 81, {}}};
    const char* lamp =
        "Lamp._hap._tcp.local. SRV 120! H.local.:80\n"
        "Lamp._hap._tcp.local. TXT 4500! \"\\x00\"\n"
        "+ H.local. A 120! 10.0.0.7\n"
        "+ H.local. AAAA 120! fd00::1\n\n";
    // In lower case, to show that the lookup ignores case and the answer has the spelling of the
    // zone.
    const Name lampName{"lamp", "_hap", "_tcp", "local"};
    // Both services need the host's addresses, but the packet has them once, after the records of
    // the first.
    EXPECT_EQ(ask({{hap, TypePTR}}),
              "_hap._tcp.local. PTR 120 Lamp._hap._tcp.local.\n"
              "_hap._tcp.local. PTR 120 Door._hap._tcp.local.\n"
              "+ Lamp._hap._tcp.local. SRV 120! H.local.:80\n"
              "+ Lamp._hap._tcp.local. TXT 4500! \"\\x00\"\n"
              "+ H.local. A 120! 10.0.0.7\n"
              "+ H.local. AAAA 120! fd00::1\n"
              "+ Door._hap._tcp.local. SRV 120! H.local.:81\n"
              "+ Door._hap._tcp.local. TXT 4500! \"\\x00\"\n\n");
    EXPECT_EQ(ask({{lampName, TypeAny}}), lamp);
    EXPECT_EQ(ask({{lampName, TypeAny, true}}), std::string("unicast\n") + lamp);
    // The second question doesn't ask for unicast, so the reply is multicast. Its SRV record was
    // already chosen for the first question and isn't repeated.
    EXPECT_EQ(ask({{lampName, TypeAny, true}, {lampName, TypeSRV, false}}), lamp);
    // The name exists but has no A record, and the zone stays silent instead of denying it.
    EXPECT_EQ(ask({{lampName, TypeA}}), "");
    EXPECT_EQ(ask({}), "");
    // The plain client gets its questions back as it spelled them. TTLs of 120 and 4500 are both
    // cut to 10, and the "!" is gone.
    EXPECT_EQ(ask({{{"h", "local"}, TypeA}, {lampName, TypeTXT}}, 40000),
              "unicast\n"
              "#9\n"
              "? h.local. A\n"
              "? lamp._hap._tcp.local. TXT\n"
              "H.local. A 10 10.0.0.7\n"
              "Lamp._hap._tcp.local. TXT 10 \"\\x00\"\n\n");
}

// An interface can have the same address twice, with different prefix lengths.
TEST_F(Zone, AnswersWithEachRecordOnce) {
    what.addresses.push_back(what.addresses.back());
    EXPECT_EQ(ask({{{"H", "local"}, TypeA}}), "H.local. A 120! 10.0.0.7\n\n");
}

// Some controllers can't ask for "Dr. Ann": they take the dot for the end of a label. Others read
// each message by itself.
TEST_F(Zone, EachMessageHasAllThatBelongsToItsServices) {
    constexpr int count = 40;
    for (int i = 0; i < count; i++) {
        // With its length octet each text takes 101 octets, so the forty TXT records hold 4040
        // octets of data alone.
        services.push_back({Format("{}. Stock", i), hap, 80, {std::string(100, 'a')}});
    }
    const auto reply = build().answer(BrowseQuery(0, {{hap, TypePTR}}), {{}, Port});
    int told = 0;
    for (const auto& packet : reply.packets) {
        EXPECT_LE(packet.size(), maxPacketSize);
        const auto text = mdns::show(Response::Parse(packet));
        const auto has = [&](const std::string& part) { return text.find(part) != text.npos; };
        EXPECT_TRUE(has("+ H.local. A ") && has("+ H.local. AAAA "));
        for (int i = 0; i < count; i++) {
            const auto name = Format(" {}. Stock._hap._tcp.local. ", i);
            // Only the PTR answer has the name at the end of its line, so the final space gives
            // way to a line break. The space in front keeps "1. Stock" from being found in "11.
            // Stock".
            if (!has(name.substr(0, name.size() - 1) + "\n")) continue;
            told++;
            EXPECT_TRUE(has("+" + name + "SRV") && has("+" + name + "TXT"));
        }
    }
    // Counted over all packets, so a service that is missing or told twice would show.
    EXPECT_EQ(told, count);
    EXPECT_LE(reply.packets.size(), 6);
}

// A plain client gets its questions back. With many names in a few octets, a small query with a
// forged sender could send a large answer to a victim.
TEST_F(Zone, IsNoAmplifier) {
    const std::string label(63, 'a');
    // Written out, each name takes 3 * 64 + 1 = 193 octets, which makes 17370 for all ninety. None
    // of them is in the zone; the question for "H" is there to get an answer at all.
    std::vector<Question> questions(90, {{label, label, label}, TypeA});
    questions.push_back({{"H", "local"}, TypeA});
    const auto query = BrowseQuery(0, questions);
    const auto reply = build().answer(query, {{}, 40000});
    ASSERT_EQ(reply.packets.size(), 1);
    EXPECT_LT(reply.packets.front().size(), query.size() + 50);
}

TEST_F(Zone, SaysGoodbyeToRemovedServices) {
    // Lamp's PTR and SRV records are the same in both zones, and so is the enumeration record,
    // though Door brought it in the first. None of these may get a goodbye.
    services = {{"Door", hap, 81, {}}, {"Lamp", hap, 80, {"sf=1"}}};
    const auto before = build();
    services = {{"Lamp", hap, 80, {"sf=0"}}};
    what.addresses.pop_back();
    EXPECT_EQ(show(before.goodbyes(build())),
              "_hap._tcp.local. PTR 0 Door._hap._tcp.local.\n"
              "Door._hap._tcp.local. SRV 0! H.local.:81\n"
              "Door._hap._tcp.local. TXT 0! \"\\x00\"\n"
              "Lamp._hap._tcp.local. TXT 0! \"\\x04sf=1\"\n"
              "H.local. A 0! 10.0.0.7\n\n");
    EXPECT_EQ(show(before.goodbyes(before)), "");
}

TEST_F(Zone, RefusesWhatCannotBeAdvertised) {
    const auto error = [&] { return zone::make(what).error().Text(); };
    services = {{"Lamp", hap, 0, {}}};
    EXPECT_EQ(error(), "mdns: a service needs an instance, a type and a port");
    // The bad service is still there, but make() checks the host first and reports that.
    what.host = std::string(64, 'a');
    EXPECT_EQ(error(), "mdns: instance or host name too long");
    what.host = "";
    EXPECT_EQ(error(), "mdns: instance and host names are required");
}

}  // namespace
}  // namespace tarnwel::mdns
