/*
 * Tests the command, the saved list, the host check and the saved access with one small record, a
 * lamp with a host and an optional name. The command `run` parses its options into a lamp and
 * stores it through `lamps`, and the tests then read the text of the accounts to see what was
 * really saved.
 */
#include <gtest/gtest.h>

#include "internal/driver/kit/command.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/saved_access.h"
#include "tests/kit/driver/driver.h"
#include "tests/kit/octets.h"

namespace tarnwel::driver {
namespace {

struct lamp {
    std::string Host;
    std::string Name;
};

void Describe(json::Fields& fields, lamp& one) {
    fields("host", one.Host);
    fields("name", one.Name, json::OmitEmpty);
}

constexpr SavedList<lamp> lamps{"lamp"};

Result<void> run(const Call& call) {
    lamp given;
    const auto same = [&](const lamp& saved) { return saved.Host == given.Host; };
    // Runs when a record with the same host is replaced: a name that wasn't given now is taken
    // from the old record.
    const auto keepName = [](lamp& fresh, const lamp& saved) {
        if (fresh.Name.empty()) fresh.Name = saved.Name;
    };
    const auto add = [&](const World& home) -> Result<void> {
        TRY(const auto saved, lamps.Put(home, given, same, keepName));
        call.Say("saved " + saved.Name);
        return {};
    };
    const auto nothing = [](const World&) { return Result<void>(); };
    const Command command{
        .Name = "lamp",
        .Options = {{"host", &given.Host, "its address"}, {"name", &given.Name, "its name"}},
        .Verbs = {{"add", add}, {"dim", nothing}, {"list", nothing, ReadOnly}},
    };
    return command.Run(call);
}

TEST(Command, SaysWhatIsWrong) {
    kit::DriverHome home({.Name = "lamp", .Command = run});
    EXPECT_EQ(home.Run({}), "error: lamp add, dim or list");
    EXPECT_EQ(home.Run({"on"}), "error: lamp on: want add, dim or list");
    // The surplus arguments are reported even though the verb "on" is unknown too.
    EXPECT_EQ(home.Run({"on", "-host", "a", "b", "c"}), "error: unexpected arguments: [b c]");
    EXPECT_TRUE(home.Run({"add", "-hots"}).starts_with("error: "));
    for (const auto& help : {home.Run({"add", "-h"}), home.Run({"-help"})}) {
        EXPECT_NE(help.find("its address"), std::string::npos) << help;
        EXPECT_EQ(help.find("error: "), std::string::npos) << help;
    }
    // Neither the failed calls nor the requests for help have written anything.
    EXPECT_EQ(home.AccountsText(), "");
}

TEST(SavedList, PutReplacesInPlace) {
    kit::DriverHome home({.Name = "lamp", .Command = run});
    const auto status = lamps.Status(
        home.World, [](const auto& list) { return LinkedText(1, list.size()); }, "Add more.");
    EXPECT_EQ(status(), "");

    home.Run({"add", "-host", "a", "-name", "Desk"});
    home.Run({"add", "-host", "b"});
    // The second "a" comes without a name, so keepName carries "Desk" over, and the record stays
    // ahead of "b".
    EXPECT_EQ(home.Run({"add", "-host", "a"}), "saved Desk\n");
    EXPECT_EQ(home.AccountsText(), R"({"lamp":[{"host":"a","name":"Desk"},{"host":"b"}]})");
    EXPECT_EQ(status(), "Already set up: 1 account linked, with 2 devices. Add more.");

    // One host that isn't a text spoils the whole list: the good record "a" isn't shown either.
    home.SetAccounts(R"({"lamp":[{"host":"a"},{"host":7}]})");
    EXPECT_EQ(status(), "");
    EXPECT_TRUE(lamps.Rows(home.Accounts(), [](const lamp& one) { return one.Host; }).empty());
}

TEST(CheckHost, ReturnsHostsThatAreSafeToSaveAndDial) {
    const struct {
        const char* typed;
        const char* want;
    } cases[] = {
        {" \t", "type it"},
        {" 192.168.1.20 ", "192.168.1.20"},
        {"192.168.1.020", "192.168.1.020"},
        {"FE80::0001", "fe80::1"},
        {"fe80::1%eth7", "fe80::1%eth7"},
        {"::FFFF:a00:7", "::ffff:10.0.0.7"},
        {"Receiver.local", "Receiver.local"},
    };
    for (const auto& c : cases) EXPECT_EQ(kit::Show(CheckHost(c.typed, "type it")), c.want);
    // Each of these is neither an address nor a host name to accept: ports, URL parts, spaces,
    // control characters, brackets, and zones that are empty or hold a slash.
    for (const auto* typed : {"10.0.0.7:23", "http://a", "a b", "-a", "a?b", "a#b", "u@a", "a\\b",
                              "a\r\nb", "a\x7f", "a\u009bb", "[::1]", "fe80::1%", "fe80::1%a/b"}) {
        EXPECT_EQ(kit::Show(CheckHost(typed, "type it")), Quote(typed) + " isn't an IP address");
    }
}

TEST(SavedAccess, OnlyAnotherOneThatSomebodySavedReplacesWhatWasLearned) {
    kit::DriverHome home({.Name = "lamp"});
    // The record "Desk" comes second, after one without a name, so it has to be found by its name;
    // its host is what changes.
    const auto text = [](std::string_view host) {
        return Format(R"({{"lamp":[{{"host":"x"}},{{"host":"{}","name":"Desk"}}]}})", host);
    };
    home.SetAccounts(text("a"));
    SavedAccess<std::string> host(home.World, lamps, {"a", "Desk"}, &lamp::Name, &lamp::Host);
    const auto learn = [&](const char* told) { host.Learn([&](auto& now) { now = told; }); };
    learn("b");
    EXPECT_EQ(home.AccountsText(), text("b"));
    // The file holds "b" because this object wrote it, so there is nothing to take over.
    EXPECT_FALSE(host.Renew());

    // The file can't be parsed while "c" is learned. When it returns with the earlier "b", that is
    // no newer choice, and "c" stays in use.
    home.SetAccounts("[");
    learn("c");
    home.SetAccounts(text("b"));
    EXPECT_FALSE(host.Renew());
    EXPECT_EQ(*host, "c");

    // "d" was never learned here, so somebody else saved it and it wins. Once the record is gone,
    // the last value stays.
    home.SetAccounts(text("d"));
    EXPECT_TRUE(host.Renew());
    home.SetAccounts("{}");
    EXPECT_FALSE(host.Renew());
    EXPECT_EQ(*host, "d");
}

}  // namespace
}  // namespace tarnwel::driver
