/*
 * Feeds handmade responses to browsed and resolved and checks what they then know, ask and tell.
 * Each response is marshalled first, so the writer and the reader of messages take part too. Time
 * in the Browsed tests is a number of seconds given to each call, so records expire without any
 * waiting. The last test covers the errors that Browse and Resolve return before they ask
 * anything.
 */
#include "platform/mdns/browser.h"

#include <gtest/gtest.h>

#include "platform/mdns/browsed.h"
#include "platform/mdns/show_test.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"

namespace tarnwel::mdns {
namespace {

using std::chrono::seconds;

const Name hap{"_hap", "_tcp", "local"};
const Name lamp{"Lamp", "_hap", "_tcp", "local"};
const Name door{"door", "_hap", "_tcp", "local"};
const Name host{"H", "local"};

Bytes target(const Name& name) {
    Bytes data;
    name.AppendTo(data);
    return data;
}

// The data of an SRV record: priority 0, weight 0, the port in two octets with the high one 0,
// then the target.
Bytes server(uint8_t port, const Name& name) {
    Bytes data{0, 0, 0, 0, 0, port};
    name.AppendTo(data);
    return data;
}

Record pointer(const Name& to, uint32_t ttl, const Name& from = hap) {
    return {from, TypePTR, ClassIN, ttl, target(to)};
}

Record address(const Name& of, const char* text, uint32_t ttl) {
    auto record = Address(of, *net::Address::Parse(text));
    // Address sets a TTL of its own, which the test's replaces.
    record.TTL = ttl;
    return record;
}

// Each test starts with an empty collection that looks for hap alone. Its helpers turn the state
// at a given second into one string, so a single comparison also catches entries that shouldn't be
// there.
class Browsed : public testing::Test {
protected:
    void hear(std::vector<Record> records, int second = 0) {
        known.Add(Response{0, {}, std::move(records), {}}.Marshal(), at(second));
    }

    std::string present(int second = 0) {
        std::string text;
        for (const auto& one : known.Instances(at(second))) {
            text +=
                Format("{} {}:{} {}", one.Label(), one.Host.String(), one.Port, ListText(one.TXT));
            for (const auto& address : one.Addrs) text += " " + address.Text();
            text += "\n";
        }
        return text;
    }

    std::string asked(int second = 0) {
        std::string text;
        for (const auto& question : known.Questions(at(second))) {
            text += Format("{} {}, ", question.Name.Labels[0], showType(question.Type));
        }
        return text;
    }

    static MonoTime at(int second) { return MonoTime(seconds(1000 + second)); }

    browsed known{{hap}};
};

TEST_F(Browsed, LearnsAndForgets) {
    // One octet is shorter than the head of a message, so it is ignored.
    known.Add(kit::FromHex("00"), at(0));
    // Two pointers must leave no trace: one has two labels before the type, the other is for a
    // type nobody looks for. The TXT data holds "a=1", an empty text, "B", and a length of 9 with
    // a single octet after it; only "a=1" and "B" are kept.
    hear({pointer(lamp, 100),
          pointer(door, 100),
          pointer({"two", "Labels", "_hap", "_tcp", "local"}, 100),
          pointer({"Printer", "_ipp", "_tcp", "local"}, 100, {"_ipp", "_tcp", "local"}),
          {lamp, TypeSRV, ClassIN, 50, server(80, host)},
          {lamp, TypeTXT, ClassIN, 60, kit::FromHex("03613d31 00 0142 09ff")},
          address({}, "10.0.0.1", 100),  // no instance without a host has it
          address(host, "fd00::1", 20),
          address(host, "10.0.0.7", 30)});
    // The order of names ignores case, so door comes before Lamp. Without an SRV record door has
    // the root name as its host and port 0.
    EXPECT_EQ(present(), "door .:0 []\nLamp H.local.:80 [a=1 B] 10.0.0.7 fd00::1\n");
    // A record is gone in the very second its TTL runs out: fd00::1 was heard at 0 with 20.
    EXPECT_EQ(present(20), "door .:0 []\nLamp H.local.:80 [a=1 B] 10.0.0.7\n");
    // The SRV record ends at 50 and takes host and port along, while the texts last until 60.
    EXPECT_EQ(present(50), "door .:0 []\nLamp .:0 [a=1 B]\n");
    // A TTL of 0 withdraws door, which would otherwise stay until 100.
    hear({pointer(door, 0)}, 51);
    EXPECT_EQ(present(60), "Lamp .:0 []\n");
    EXPECT_EQ(present(100), "");
}

TEST_F(Browsed, HasLimits) {
    Bytes texts;
    // 4000 times the text "B", 8000 octets in all, of which 100 texts are kept.
    for (int i = 0; i < 4000; i++) Append(texts, kit::FromHex("0142"));
    hear({pointer(lamp, 100),
          {lamp, TypeSRV, ClassIN, 50, server(80, host)},
          {lamp, TypeTXT, ClassIN, 60, texts}});
    // Each address comes in a message of its own, so the limit of 32 must hold across messages.
    for (int i = 0; i < 200; i++) hear({address(host, Format("10.0.0.{}", i).c_str(), 30)});
    const auto instance = known.Instances(at(0)).at(0);
    EXPECT_EQ(instance.TXT.size(), 100U);
    EXPECT_EQ(instance.Addrs.size(), 32U);
}

TEST_F(Browsed, GoodbyesClearWhatTheyName) {
    hear({pointer(lamp, 100),
          {lamp, TypeSRV, ClassIN, 50, server(80, host)},
          {lamp, TypeTXT, ClassIN, 60, kit::FromHex("0142")},
          address(host, "10.0.0.7", 30)});
    // Both goodbyes count in the same second, long before the TTLs of 30 and 60 have passed. The
    // SRV record isn't named, so host and port stay.
    hear({address(host, "10.0.0.7", 0), {lamp, TypeTXT, ClassIN, 0, kit::FromHex("0142")}}, 1);
    EXPECT_EQ(present(1), "Lamp H.local.:80 []\n");
    hear({{lamp, TypeSRV, ClassIN, 0, server(80, host)}}, 2);
    EXPECT_EQ(present(2), "Lamp .:0 []\n");
}

TEST_F(Browsed, AsksForWhatIsMissingOrExpiresSoon) {
    // The type is asked for even when nothing is known, and again in each later list.
    EXPECT_EQ(asked(), "_hap PTR, ");
    hear({pointer(lamp, 100), pointer(door, 100)});
    EXPECT_EQ(asked(), "_hap PTR, door SRV, door TXT, Lamp SRV, Lamp TXT, ");
    hear({{lamp, TypeSRV, ClassIN, 50, server(80, host)},
          {door, TypeSRV, ClassIN, 60, server(81, host)},
          {lamp, TypeTXT, ClassIN, 60, kit::FromHex("0142")},
          {door, TypeTXT, ClassIN, 60, kit::FromHex("0142")}});
    // Both services run on H, yet its addresses are asked for only once.
    EXPECT_EQ(asked(), "_hap PTR, H A, H AAAA, ");
    hear({address(host, "10.0.0.7", 90)});
    // One IPv4 address is enough to stop the question for AAAA as well. Lamp's SRV record ends at
    // 50: with 5 seconds left it isn't asked for, with 4 left it is. Door's still has 14 seconds
    // then.
    EXPECT_EQ(asked(45), "_hap PTR, ");
    EXPECT_EQ(asked(46), "_hap PTR, Lamp SRV, ");
}

// Those that hear a question with these answers don't repeat them.
TEST_F(Browsed, TellsWhatItKnowsUntilHalfOfItsTimeHasPassed) {
    hear({pointer(lamp, 100), pointer(door, 40)});
    const auto told = [&](int second) {
        const auto query = BrowseQuery(0, {{hap, TypePTR}}, known.FreshAnswers(at(second)));
        auto response = query;  // the same, but for the flag
        // The top bit of the flags marks a response; without it Parse would refuse the message.
        response[2] |= 0x80;
        return mdns::show(Response::Parse(response));
    };
    const std::string question = "? _hap._tcp.local. PTR\n";
    const std::string pointer = "_hap._tcp.local. PTR ";
    // The TTLs told are what is left: 40 - 10 = 30 and 100 - 10 = 90.
    EXPECT_EQ(told(10), question + pointer + "30 door._hap._tcp.local.\n" + pointer +
                            "90 Lamp._hap._tcp.local.\n");
    // Door has lived 20 of its 40 seconds, so it is no longer told; Lamp follows at 50 of 100.
    EXPECT_EQ(told(20), question + pointer + "80 Lamp._hap._tcp.local.\n");
    EXPECT_EQ(told(50), question);
}

TEST(Queries, FewDetailsInEach) {
    std::vector<Question> questions(26, {hap, TypePTR});
    for (const auto type : {TypeSRV, TypeTXT, TypeA}) questions.push_back({lamp, type});
    std::string sizes;
    for (const auto& batch : queries(questions)) sizes += Format("{} ", batch.size());
    // The 26 questions for types make batches of 24 and 2. The three for details go in pairs, and
    // don't fill up the batch of 2.
    EXPECT_EQ(sizes, "24 2 2 1 ");
}

TEST(Instance, Get) {
    // The key "a" is there twice, and the first entry wins. Only the first '=' splits, so "c" has
    // the value "x=y".
    const Instance instance{.TXT = {"a=1", "B", "a=2", "c=x=y"}};
    EXPECT_EQ(instance.Get("A"), "1");
    EXPECT_EQ(instance.Get("b"), "");
    EXPECT_EQ(instance.Get("c"), "x=y");
    EXPECT_EQ(instance.Get("d"), std::nullopt);
}

TEST(Resolved, TheAddressesOfTheLatestHost) {
    const auto hear = [](resolved& known, std::vector<Record> records) {
        known.Add(Response{0, {}, std::move(records), {}}.Marshal(), lamp);
        std::string all;
        for (const auto& one : known.Endpoints(1)) all += one.Text() + " ";
        return all;
    };
    resolved known;
    // No SRV record has named a host yet, so this address is not kept, and the next step still
    // finds nothing.
    EXPECT_EQ(hear(known, {address(host, "10.0.0.9", 120)}), "");
    EXPECT_EQ(hear(known, {{lamp, TypeSRV, ClassIN, 120, server(80, host)}}), "");
    // Interface 1 is lo here, and a link-local address needs such a zone; with zone 0 it is left
    // out.
    EXPECT_EQ(hear(known, {address(host, "fe80::1", 120)}), "[fe80::1%lo]:80 ");
    EXPECT_TRUE(known.Endpoints(0).empty());
    EXPECT_EQ(hear(known, {address(host, "192.168.1.20", 120)}),
              "192.168.1.20:80 [fe80::1%lo]:80 ");
    EXPECT_EQ(hear(known, {address(host, "2001:db8::5", 120)}),
              "[2001:db8::5]:80 192.168.1.20:80 [fe80::1%lo]:80 ");
    // A new host drops the addresses of the old one. Its own address counts in the same message,
    // although the case of the name differs.
    EXPECT_EQ(hear(known, {{lamp, TypeSRV, ClassIN, 120, server(81, {"new", "local"})},
                           address({"NEW", "local"}, "10.0.0.8", 120)}),
              "10.0.0.8:81 ");
}

TEST(Browser, NeedsSomethingToLookForAndAnInterface) {
    kit::FakeClock clock;
    const auto context = Context::Root(clock);
    const auto browse = [&](const char* interface, const std::vector<Name>& types) {
        return Browser{interface}.Browse(context, seconds(1), types).error().Text();
    };
    EXPECT_EQ(browse("lo", {}), "mdns: nothing to browse");
    // No interface of the machine may be called eth9, or this would open sockets.
    EXPECT_EQ(browse("eth9", {hap}), "mdns: no socket to browse from");
    const auto resolve = [&](const char* interface) {
        return Resolver{interface}.Resolve(context, lamp).error().Text();
    };
    EXPECT_EQ(resolve(""), "mdns: Resolver needs an interface");
    EXPECT_EQ(resolve("eth9"), "mdns: no socket to resolve from");
}

}  // namespace
}  // namespace tarnwel::mdns
