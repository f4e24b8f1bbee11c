#include <gtest/gtest.h>

#include "matter/device/trial_test.h"

namespace tarnwel::device {
namespace {

using namespace std::chrono_literals;

const char* const invalidNOC = "0x8 {0: 3}";
const char* const missingCSR = "0x8 {0: 4}";
const char* const constraint = "im: CONSTRAINT_ERROR";

Fields noc(const Bytes& noc, uint64_t admin = 0xAB) {
    return With(noc, std::nullopt, IPK, admin, 0xFFF1);
}

TEST(Credentials, AddNOCRefuses) {
    const Controller hub(0xFAB);
    const auto& ca = hub.Authority;
    const Controller stranger(0xFAB);
    using key = crypto::PointOctets;
    const struct {
        const char* name;
        std::function<Fields(const key& asked)> fields;
        const char* want;
    } cases[] = {
        {"no certificate", [](const key&) { return noc(Bytes(10)); }, invalidNOC},
        {"a root", [&](const key&) { return noc(ca.Root()); }, invalidNOC},
        {"another key",
         [&](const key&) { return noc(ca.Admit(1, crypto::P256Key::Generate().Public())); },
         "0x8 {0: 1}"},
        {"no node", [&](const key& asked) { return noc(ca.Admit(0, asked)); }, "0x8 {0: 2}"},
        {"a group in place of a node",
         [&](const key& asked) { return noc(ca.Admit(0xFFFFFFFFFFFF0001, asked)); }, "0x8 {0: 2}"},
        {"another authority",
         [&](const key& asked) { return noc(stranger.Authority.Admit(1, asked)); }, invalidNOC},
        {"no administrator", [&](const key& asked) { return noc(ca.Admit(1, asked), 0); },
         "0x8 {0: 6}"},
        {"administrator out of range",
         [&](const key& asked) { return noc(ca.Admit(1, asked), 0xFFFFFFF000000000); },
         "0x8 {0: 6}"},
        {"a tag without version",
         [&](const key& asked) { return noc(ca.Admit(1, asked), 0xFFFFFFFD00010000); },
         "0x8 {0: 6}"},
        {"no IPK", [&](const key& asked) { return With(ca.Admit(1, asked)); },
         "im: INVALID_COMMAND"},
        {"a tag", [&](const key& asked) { return noc(ca.Admit(1, asked), 0xFFFFFFFD00010001); },
         "0x8 {0: 0, 1: 1}"},
    };
    // A refused call changes nothing: the last call still succeeds.
    Trial home;
    Person phone;
    home.Ask(phone, General, ArmFailSafe, With(900, 0));
    EXPECT_EQ(home.Ask(phone, Credentials, AddNOC, noc(Nonce)), missingCSR);
    home.Ask(phone, Credentials, CSRRequest, With(Nonce));
    EXPECT_EQ(home.Ask(phone, Credentials, AddNOC, noc(Nonce)), invalidNOC) << "no root yet";
    EXPECT_EQ(home.Ask(phone, Credentials, AddTrustedRootCertificate, With(Nonce)),
              "im: INVALID_COMMAND");
    EXPECT_EQ(home.Ask(phone, Credentials, AddTrustedRootCertificate, With(ca.Root())), "ok");
    EXPECT_EQ(home.Ask(phone, Credentials, AddTrustedRootCertificate, With(ca.Root())), constraint);
    const auto asked = KeyOf(home.Ask(phone, Credentials, CSRRequest, With(Nonce)));
    for (const auto& c : cases) {
        EXPECT_EQ(home.Ask(phone, Credentials, AddNOC, c.fields(asked)), c.want) << c.name;
    }
    EXPECT_EQ(home.Ask(phone, Credentials, AddNOC, noc(Nonce)), constraint) << "one at a time";
    EXPECT_EQ(home.Ask(phone, Credentials, CSRRequest, With(Nonce)), constraint);
}

TEST(Credentials, DatesCountOnceTheTimeIsKnown) {
    Controller hub(0xFAB);
    hub.Authority.NotBefore = 900'000'000;  // in 2028
    const WallTime begins = FromUnix(946'684'800 + 900'000'000);
    const struct {
        WallTime now;
        const char* want;
    } cases[] = {
        {FromUnix(100), "0x8 {0: 0, 1: 1}"},  // a board whose clock was never set
        {begins - std::chrono::seconds(1), invalidNOC},
        {begins, "0x8 {0: 0, 1: 1}"},
    };
    for (const auto& c : cases) {
        Trial home;
        home.Clock.SetWall(c.now);
        Person phone;
        EXPECT_EQ(hub.Admit(home, phone), c.want) << UnixSeconds(c.now);
    }
}

TEST(Credentials, EachFabricSeesItsOwn) {
    Trial home;
    const Controller hub(0xFAB, true);
    auto owner = hub.Join(home, 1);
    EXPECT_EQ(hub.Admit(home, owner), "0x8 {0: 9}") << "the same fabric again";
    home.Ask(owner, General, ArmFailSafe, With(0, 0));
    EXPECT_EQ(Controller(0xFAC).Admit(home, owner), "0x8 {0: 0, 1: 2}");
    auto guest = Person::OfFabric(2);
    home.Ask(guest, General, CommissioningComplete);

    const auto certificate = Hex(home.Own->Fabrics()->Get()->at(0)->NOC);
    const auto intermediate = Hex(*hub.Authority.Intermediate());
    EXPECT_EQ(home.Read(owner, Credentials, attribute::NOCs),
              "[{1: " + certificate + ", 2: " + intermediate + ", 254: 1}, {254: 2}]");
    const auto fabrics = home.Read(guest, Credentials, attribute::Fabrics, true);
    EXPECT_EQ(fabrics.substr(fabrics.find("2: ")), R"(2: 65521, 3: 4012, 4: 17, 5: "", 254: 2}])");

    const char* const label = "The guests' home";
    EXPECT_EQ(home.Ask(guest, Credentials, UpdateFabricLabel, With(label)), "0x8 {0: 0, 1: 2}");
    EXPECT_EQ(home.Kept.Fabrics[1].Label, label);
    EXPECT_EQ(home.Ask(guest, Credentials, UpdateFabricLabel, With(label)), "0x8 {0: 0, 1: 2}");
    EXPECT_EQ(home.Ask(owner, Credentials, UpdateFabricLabel, With(label)), "0x8 {0: 10}");
    EXPECT_EQ(home.Ask(owner, Credentials, UpdateFabricLabel, With("")), "0x8 {0: 0, 1: 1}");

    for (const int index : {0, 3, 255}) {
        EXPECT_EQ(home.Ask(owner, Credentials, RemoveFabric, With(index)), "0x8 {0: 11}") << index;
    }
}

TEST(Credentials, AnUnusedRootIsForgotten) {
    Trial home;
    const Controller hub(0xFAB);
    auto owner = hub.Join(home, 1);
    const auto own = Hex(hub.Authority.Root());
    const auto other = Controller(0xFAC).Authority.Root();
    home.Ask(owner, General, ArmFailSafe, With(60, 0));
    home.Ask(owner, Credentials, AddTrustedRootCertificate, With(other));
    EXPECT_EQ(home.Read(owner, Credentials, attribute::TrustedRootCertificates),
              Format("[{}, {}]", own, Hex(other)));
    home.Cluster(Credentials).Told();
    home.Ask(owner, General, CommissioningComplete);
    EXPECT_EQ(home.Cluster(Credentials).Told(), "0x4");
    EXPECT_EQ(home.Read(owner, Credentials, attribute::TrustedRootCertificates),
              Format("[{}]", own));
}

TEST(Credentials, AtMostFiveFabrics) {
    State kept;
    const Controller hub(0xFAB);
    for (int i = 1; i <= 5; i++) {
        Trial home(kept);
        Person phone;
        Controller(static_cast<uint64_t>(i)).Admit(home, phone);
        auto admin = Person::OfFabric(static_cast<uint8_t>(i));
        home.Ask(admin, General, CommissioningComplete);
        kept = home.Kept;
        ASSERT_EQ(kept.Fabrics.size(), static_cast<size_t>(i));
    }
    Trial home(kept);
    Person phone;
    EXPECT_EQ(hub.Admit(home, phone), "0x8 {0: 5}");
    home.Ask(phone, General, ArmFailSafe, With(0, 0));

    // A new fabric gets the next index, not a free lower one.
    auto admin = Person::OfFabric(1);
    home.Ask(admin, Credentials, RemoveFabric, With(2));
    EXPECT_EQ(hub.Admit(home, phone), "0x8 {0: 0, 1: 6}");
}

// A controller renews the device's certificate.
class RenewalTest : public testing::Test {
protected:
    std::string renew(uint64_t node) {
        home.Ask(owner, General, ArmFailSafe, With(60, 1));
        const auto key = KeyOf(home.Ask(owner, Credentials, CSRRequest, With(Nonce, true)));
        return home.Ask(owner, Credentials, UpdateNOC, With(hub.Authority.Admit(node, key)));
    }
    uint64_t node() { return home.Own->Fabrics()->Get()->at(0)->NodeID; }

    Trial home;
    const Controller hub{0xFAB};
    Person owner = hub.Join(home, 1);
};

TEST_F(RenewalTest, TakesEffectAtOnceAndIsSavedAtTheEnd) {
    EXPECT_EQ(renew(0x22), "0x8 {0: 0, 1: 1}");
    EXPECT_EQ(node(), 0x22u);
    EXPECT_EQ(home.Ask(owner, Credentials, UpdateFabricLabel, With("Home")), "0x8 {0: 0, 1: 1}");
    EXPECT_EQ(Trial(home.Kept).Own->Fabrics()->Get()->at(0)->NodeID, 0x11u);
    EXPECT_EQ(home.Ask(owner, General, CommissioningComplete), R"(0x5 {0: 0, 1: ""})");

    Trial again(home.Kept);
    EXPECT_EQ(again.Own->Fabrics()->Get()->at(0)->NodeID, 0x22u);
    EXPECT_EQ(home.Kept.Fabrics[0].Label, "Home");
}

TEST_F(RenewalTest, IsUndone) {
    EXPECT_EQ(renew(0x22), "0x8 {0: 0, 1: 1}");
    home.Ask(owner, Credentials, UpdateFabricLabel, With("Home"));
    home.Happened();
    home.Clock.Advance(60s);
    EXPECT_EQ(home.Happened(), "fabrics, undone, PASE ends");
    EXPECT_EQ(node(), 0x11u);
    const auto fabrics = home.Read(owner, Credentials, attribute::Fabrics);
    EXPECT_NE(fabrics.find(R"(5: "Home")"), std::string::npos) << fabrics;
}

TEST_F(RenewalTest, AFabricKeyWrittenMeanwhileStays) {
    for (const bool completed : {false, true}) {
        const Bytes epoch(16, completed ? 3 : 4);
        EXPECT_EQ(renew(0x22), "0x8 {0: 0, 1: 1}");
        EXPECT_EQ(home.Ask(owner, groupKeysID, 0, KeySetOf(0, {{epoch, 1}, {}, {}})), "ok");
        const auto restarted = Trial(home.Kept).Own->Fabrics()->Get()->at(0);
        const auto key = *message::GroupOperationalKey(epoch, restarted->CompressedID);
        EXPECT_EQ(restarted->IPK, key);
        EXPECT_EQ(restarted->NodeID, 0x11u);

        if (completed) home.Ask(owner, General, CommissioningComplete);
        home.Clock.Advance(60s);
        EXPECT_EQ(node(), completed ? 0x22u : 0x11u);
        EXPECT_EQ(home.Own->Fabrics()->Get()->at(0)->IPK, key) << completed;
        EXPECT_EQ(home.Kept.Fabrics[0].IPK.EpochKeys, std::vector<Bytes>{epoch}) << completed;
    }
}

TEST_F(RenewalTest, Refuses) {
    EXPECT_EQ(home.Ask(owner, Credentials, UpdateNOC, With(Nonce)), "im: FAILSAFE_REQUIRED");
    home.Ask(owner, General, ArmFailSafe, With(60, 1));
    EXPECT_EQ(home.Ask(owner, Credentials, UpdateNOC, With(Nonce)), missingCSR);
    home.Ask(owner, Credentials, CSRRequest, With(Nonce));
    EXPECT_EQ(home.Ask(owner, Credentials, UpdateNOC, With(Nonce)), "im: CONSTRAINT_ERROR")
        << "the key is for another fabric";
    const auto key = KeyOf(home.Ask(owner, Credentials, CSRRequest, With(Nonce, true)));
    const Controller other(0xFAC);
    EXPECT_EQ(home.Ask(owner, Credentials, UpdateNOC, With(other.Authority.Admit(1, key))),
              invalidNOC);
    EXPECT_EQ(home.Ask(owner, Credentials, UpdateNOC, With(hub.Authority.Admit(1, key))),
              "0x8 {0: 0, 1: 1}")
        << "the key is still there";
}

}  // namespace
}  // namespace tarnwel::device
