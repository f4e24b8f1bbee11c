/*
 * Plays commissioning through a trial device: the whole way from the start code to a saved fabric,
 * the ways to abort it, the timing of the fail-safe, and rivals who try to interfere. Requests go
 * through Ask and come back as text, while Happened returns what the device's owner was told since
 * the last call. In that log a bar stands for an answered request, so the tests can check what
 * came before an answer and what came after it. A fake clock makes the timeouts exact.
 */
#include <gtest/gtest.h>

#include "matter/cert/cert.h"
#include "matter/device/trial_test.h"

namespace tarnwel::device {
namespace {

using namespace std::chrono_literals;

// The answer to ArmFailSafe when it succeeds: error code 0 and no text.
const char* const done = R"(0x1 {0: 0, 1: ""})";

TEST(Commissioning, FromTheCodeToTheFabric) {
    Trial home;
    const Controller hub(0xFAB, true);
    Person phone;
    EXPECT_EQ(home.Own->Window()->Discriminator, 3840);
    // This already arms the fail-safe for a minute. The request after it prolongs that to 120 s.
    EXPECT_TRUE(home.Own->AdmitCommissioner());
    EXPECT_EQ(home.Ask(phone, General, ArmFailSafe, With(120, 1)), done);
    EXPECT_EQ(home.Ask(phone, General, SetRegulatoryConfig, With(0, "DE", 2)),
              R"(0x3 {0: 0, 1: ""})");
    // Each of the two requests carried a breadcrumb, 1 and then 2, and the later one counts.
    EXPECT_EQ(home.Read(phone, General, attribute::Breadcrumb), "2");

    // The device proves who made it.
    const auto made = attest::BuiltIn();
    EXPECT_EQ(OctetsOf(home.Ask(phone, Credentials, CertificateChainRequest, With(1)), 0),
              made->DAC);
    EXPECT_EQ(OctetsOf(home.Ask(phone, Credentials, CertificateChainRequest, With(2)), 0),
              made->PAI);
    for (const uint32_t question : {AttestationRequest, CSRRequest}) {
        const auto answer = home.Ask(phone, Credentials, question, With(Nonce));
        auto said = OctetsOf(answer, 0);
        EXPECT_EQ(Copy(tlv::DecodeStruct(said)->Find(2)->Data), Nonce) << answer;
        // The signature also covers the session's challenge, which isn't part of the answer.
        // Without appending it here the check would fail.
        Append(said, phone.AttestationChallenge());
        EXPECT_TRUE(crypto::VerifyP256(made->Key.Public(), said, OctetsOf(answer, 1)));
    }

    // It can be reached with its new certificate before anything is kept.
    home.Happened();
    EXPECT_EQ(hub.Admit(home, phone), "0x8 {0: 0, 1: 1}");
    // Four requests were answered, and the new identity was published before the last answer. No
    // state is mentioned, because nothing is saved until the commissioning is complete.
    EXPECT_EQ(home.Happened(), "|, |, |, fabrics, |");
    const auto identity = home.Own->Fabrics()->Get()->at(0);
    EXPECT_EQ(identity->NodeID, 0x11u);
    EXPECT_EQ(identity->FabricID, 0xFABu);
    EXPECT_EQ(phone.Subject.FabricIndex, 1);
    EXPECT_FALSE(home.Own->Commissioned());
    EXPECT_TRUE(home.Kept.Fabrics.empty() && home.Kept.ACL.empty());

    // Completing has to come over the new fabric, which proves that the device can be reached
    // there. The commissioner's first session gets code 2, although it did the work.
    EXPECT_EQ(home.Ask(phone, General, CommissioningComplete), R"(0x5 {0: 2, 1: ""})");
    auto admin = Person::OfFabric(1, 0xAB);
    home.Happened();
    EXPECT_EQ(home.Ask(admin, General, CommissioningComplete), R"(0x5 {0: 0, 1: ""})");
    // The state is saved before the answer leaves, and the session ends after it, so the
    // administrator isn't told of success before the fabric is kept.
    EXPECT_EQ(home.Happened(), "no window, state, |, joined 1, PASE ends");
    EXPECT_TRUE(home.Own->Commissioned());
    EXPECT_EQ(home.Read(admin, General, attribute::Breadcrumb), "0");
    // Completing closed the start window, and without a window nobody is admitted.
    EXPECT_FALSE(home.Own->AdmitCommissioner());

    // All of it is still there after a restart.
    const auto kept = json::Decode<State>(json::Encode(home.Kept));
    ASSERT_TRUE(kept) << kept.error();
    Trial again(*kept);
    EXPECT_FALSE(again.Own->Window());
    const auto restored = again.Own->Fabrics()->Get()->at(0);
    EXPECT_EQ(restored->NodeID, 0x11u);
    EXPECT_EQ(restored->NOC, identity->NOC);
    EXPECT_EQ(restored->IPK, identity->IPK);
    EXPECT_EQ(restored->Key.Public(), identity->Key.Public());
    EXPECT_EQ(again.Read(admin, General, attribute::RegulatoryConfig), "0");
    EXPECT_EQ(kept->Country, "DE");
    // The entry wasn't written by a request of its own: adding the fabric made one for the
    // administrator 0xAB named in AddNOC.
    ASSERT_EQ(kept->ACL.size(), 1u);
    EXPECT_EQ(kept->ACL[0].Subjects, std::vector<uint64_t>{0xAB});
    EXPECT_EQ(kept->ACL[0].Privilege, dm::Privilege::Administer);
}

// The transport's event loop asks for the fabrics while others hold the device's lock and wait for
// that loop.
TEST(Commissioning, TheFabricsAreKnownWhileTheDeviceIsLocked) {
    struct binding final : dm::Session {
        Bytes AttestationChallenge() const override { return {}; }
        // Called in the middle of AddNOC, when the device's mutex is held. If Fabrics took that
        // mutex, this would never return.
        void BindFabric(uint8_t) override { known = device->Fabrics()->Get()->size(); }

        const Device* device = nullptr;
        std::optional<size_t> known;
    } session;
    Trial home;
    session.device = home.Own.get();
    const Controller hub(0xFAB);
    Person phone;
    home.Ask(phone, General, ArmFailSafe, With(60, 1));
    home.Ask(phone, Credentials, AddTrustedRootCertificate, With(hub.Authority.Root()));
    const auto noc =
        hub.Authority.Admit(1, KeyOf(home.Ask(phone, Credentials, CSRRequest, With(Nonce))));
    home.Request(phone, Credentials, [&](matter::ClusterProbe& to) {
        to.Ctx.Session = &session;
        to.Invoke(AddNOC, With(noc, std::nullopt, IPK, 0xAB, 1));
        // The new fabric is published when the change is finished, after the session was bound, so
        // the list is still empty at that point.
        EXPECT_EQ(session.known, 0u) << "asked in the middle of the command";
        EXPECT_EQ(home.Own->Fabrics()->Get()->size(), 1u) << "before the answer leaves";
    });
}

// Whichever way an unfinished commissioning ends, the fabric, its ACL entry, the root certificate
// and the breadcrumb must be gone, and the owner must hear of it in the same order. If the clock
// ends it there is no bar in the log, since no request was answered. Revoking also closes the
// start window, which opens again at once because the device has no fabric.
TEST(Commissioning, AbortsLeaveNoTrace) {
    using step = std::function<void(Trial & home, Person & phone)>;
    const struct {
        const char* name;
        step abort;
        const char* happened;
    } cases[] = {
        {"given up",
         [](Trial& home, Person& phone) { home.Ask(phone, General, ArmFailSafe, With(0, 9)); },
         "fabrics, |, removed 1, undone, PASE ends"},
        {"never completed", [](Trial& home, Person&) { home.Clock.Advance(60s); },
         "fabrics, removed 1, undone, PASE ends"},
        {"revoked", [](Trial& home, Person& phone) { home.Ask(phone, Admin, 2); },
         "window 3840, fabrics, |, removed 1, undone, PASE ends"},
        {"fabric removed",
         [](Trial& home, Person& phone) { home.Ask(phone, Credentials, RemoveFabric, With(1)); },
         "fabrics, |, removed 1, undone, PASE ends"},
    };
    const Controller hub(0xFAB);
    for (const auto& c : cases) {
        Trial home;
        Person phone;
        home.Own->AdmitCommissioner();
        ASSERT_EQ(hub.Admit(home, phone), "0x8 {0: 0, 1: 1}") << c.name;
        // These two calls drop what joining itself reported, so that the comparisons below see the
        // abort alone.
        home.Happened();
        home.Cluster(accessControlID).Told();
        c.abort(home, phone);
        EXPECT_EQ(home.Happened(), c.happened) << c.name;
        // The ACL attribute is reported because the joining administrator's entry was removed
        // along with the fabric.
        EXPECT_EQ(home.Cluster(accessControlID).Told(), "0x0") << c.name;
        EXPECT_TRUE(home.Own->Fabrics()->Get()->empty()) << c.name;
        EXPECT_EQ(home.Read(phone, General, attribute::Breadcrumb), "0") << c.name;
        EXPECT_EQ(home.Read(phone, Credentials, attribute::TrustedRootCertificates), "[]")
            << c.name;

        // The same code lets the next one in.
        EXPECT_EQ(home.Own->Window()->Discriminator, 3840) << c.name;
        hub.Join(home, 1);
        EXPECT_TRUE(home.Own->Commissioned()) << c.name;
        EXPECT_EQ(home.Kept.ACL.size(), 1u) << c.name;
    }
}

TEST(Commissioning, FailSafe) {
    struct arming {
        std::chrono::seconds at;
        int time;
    };
    // The times count from the start of the case. In the fourth case the limit is set at 0 s to
    // 900 s, so asking for 900 s at 100 s gives just 800 s. In the fifth, 60 s at 890 s are cut to
    // 10 s. The last one asks after the first fail-safe has ended, so it gets a new limit, 950 +
    // 900 = 1850 s.
    const struct {
        const char* name;
        std::vector<arming> armings;
        std::chrono::seconds end;
    } cases[] = {
        {"as asked", {{0s, 200}}, 200s},
        {"longer", {{0s, 60}, {50s, 100}}, 150s},
        {"shorter", {{0s, 600}, {50s, 10}}, 60s},
        {"900 s from the first time at most", {{0s, 200}, {100s, 900}}, 900s},
        {"close to that", {{0s, 900}, {890s, 60}}, 900s},
        {"a new one after the end", {{0s, 900}, {950s, 900}}, 1850s},
    };
    for (const auto& c : cases) {
        Trial home;
        Person phone;
        const auto start = home.Clock.Now().Mono;
        // Takes a time since the start and advances by what is left until then, so it can't go
        // back.
        const auto reach = [&](Duration time) {
            home.Clock.Advance(start + time - home.Clock.Now().Mono);
        };
        for (const auto& arming : c.armings) {
            reach(arming.at);
            EXPECT_EQ(home.Ask(phone, General, ArmFailSafe, With(arming.time, 3)), done);
        }
        home.Happened();
        // One millisecond earlier nothing may have happened, which pins the end down from both
        // sides.
        reach(c.end - 1ms);
        EXPECT_EQ(home.Happened(), "") << c.name;
        reach(c.end);
        EXPECT_EQ(home.Happened(), "undone, PASE ends") << c.name;
    }
}

TEST(Commissioning, AnIdleCommissionerTimesOutAfterAMinute) {
    Trial home;
    Person phone;
    EXPECT_TRUE(home.Own->AdmitCommissioner());
    home.Clock.Advance(59s);
    EXPECT_EQ(home.Happened(), "");
    // Asked at 59 s, just before the minute is over, so the new end is 59 + 100 = 159 s.
    EXPECT_EQ(home.Ask(phone, General, ArmFailSafe, With(100, 0)), done);
    home.Clock.Advance(99s);
    EXPECT_EQ(home.Happened(), "|");
    home.Clock.Advance(1s);
    EXPECT_EQ(home.Happened(), "undone, PASE ends");
}

TEST(Commissioning, OneCommissionerAtATime) {
    Trial home;
    const char* const busy = R"(0x1 {0: 4, 1: ""})";
    Person phone;
    auto first = Person::OfFabric(1);
    auto second = Person::OfFabric(2);
    // Code 4 means busy. While the window is open the fail-safe is reserved for whoever comes in
    // through it.
    EXPECT_EQ(home.Ask(first, General, ArmFailSafe, With(60, 7)), busy) << "the window is open";
    // Disarming succeeds even when nothing is armed, but it leaves the breadcrumb alone.
    EXPECT_EQ(home.Ask(phone, General, ArmFailSafe, With(0, 7)), done);
    EXPECT_EQ(home.Read(phone, General, attribute::Breadcrumb), "0") << "nothing to disarm";

    EXPECT_EQ(home.Ask(phone, General, ArmFailSafe, With(60, 7)), done);
    EXPECT_EQ(home.Ask(second, General, ArmFailSafe, With(60, 8)), busy);
    // Others can't disarm the fail-safe either, or they could undo the commissioner's work.
    EXPECT_EQ(home.Ask(second, General, ArmFailSafe, With(0, 8)), busy);
    EXPECT_EQ(home.Read(phone, General, attribute::Breadcrumb), "7");

    // Nobody else may continue the commissioner's work.
    const Controller hub(0xFAB);
    const char* const required = "im: FAILSAFE_REQUIRED";
    EXPECT_EQ(home.Ask(second, Credentials, AddTrustedRootCertificate, With(hub.Authority.Root())),
              required);
    EXPECT_EQ(home.Ask(second, Credentials, CSRRequest, With(Nonce)), required);
    // The nonce is no certificate, but whose fail-safe it is gets checked first, so that doesn't
    // matter.
    EXPECT_EQ(home.Ask(second, Credentials, AddNOC, With(Nonce, std::nullopt, IPK, 1, 1)),
              required);
    EXPECT_EQ(home.Ask(second, General, CommissioningComplete), R"(0x5 {0: 2, 1: ""})");
    home.Clock.Advance(60s);
    // The fail-safe ran out after 60 s. Code 3 says that there is none, while code 2 above said
    // that it belongs to somebody else.
    EXPECT_EQ(home.Ask(phone, General, CommissioningComplete), R"(0x5 {0: 3, 1: ""})");
}

TEST(Commissioning, WhereTheDeviceIsUsed) {
    Trial home;
    Person phone;
    // A country of the wrong length fails the whole request, while an unknown location gets an
    // answer with error code 1. Neither one saves anything.
    EXPECT_EQ(home.Ask(phone, General, SetRegulatoryConfig, With(0, "DEU", 1)),
              "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Ask(phone, General, SetRegulatoryConfig, With(3, "DE", 1)),
              R"(0x3 {0: 1, 1: ""})");
    EXPECT_EQ(home.Happened(), "|, |");
    EXPECT_EQ(home.Ask(phone, General, SetRegulatoryConfig, With(1, "DE", 1)),
              R"(0x3 {0: 0, 1: ""})");
    EXPECT_EQ(home.Happened(), "state, |");
    EXPECT_EQ(home.Kept.Regulatory, 1);
    EXPECT_EQ(home.Read(phone, General, attribute::Breadcrumb), "1");

    auto& general = home.Cluster(General);
    EXPECT_EQ(general.Write(attribute::Breadcrumb, matter::Uint(99)), "ok");
    // The breadcrumb is unsigned, so a signed integer is refused even if its value would fit, and
    // the 99 stays.
    EXPECT_EQ(general.Write(attribute::Breadcrumb,
                            matter::Value([](tlv::Writer& to) { to.Int(tlv::Anonymous, 1); })),
              "im: INVALID_DATA_TYPE");
    EXPECT_EQ(home.Read(phone, General, attribute::Breadcrumb), "99");
    EXPECT_EQ(home.Read(phone, General, 1), "{0: 60, 1: 900}");
}

}  // namespace
}  // namespace tarnwel::device
