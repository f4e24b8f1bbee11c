/*
 * Checks the commissioning window that an administrator opens for a further controller: which
 * parameters it takes, how it ends, what becomes of it when fabrics are removed, and what the
 * owner is told in which order. The fixture commissions a device for `owner`; the tests then send
 * commands, move the fake clock and compare the notes that Trial gathered. The last two create
 * devices of their own from home.Kept, since they need another OnWindow, and use them from several
 * threads.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "base/thread.h"
#include "matter/device/trial_test.h"

namespace tarnwel::device {
namespace {

using namespace std::chrono_literals;

constexpr uint32_t Open = 0;
constexpr uint32_t Revoke = 2;

const Bytes salt(32, 2);

const Bytes verifier = spake2p::NewVerifier(34567890, salt, 1000)->MarshalBinary();

Fields passcode(int time = 180, int discriminator = 77) {
    return With(time, verifier, discriminator, 1000, salt);
}

// A device on the fabric 1 of `owner`.
class WindowTest : public testing::Test {
protected:
    WindowTest() { home.Happened(); }

    // Gives the window's state, the opener's fabric and the opener's vendor, such as "1 1 65521 ":
    // open, by fabric 1, and 65521 is the 0xFFF1 that Admit sends with AddNOC.
    std::string shown() {
        std::string text;
        for (const uint32_t attribute : {0, 1, 2}) text += home.Read(owner, Admin, attribute) + " ";
        return text;
    }

    // The order counts: the initializer of `owner` uses `hub` and `home`, so both must be declared
    // before it.
    const Controller hub{0xFAB};
    const Controller other{0xFAC};
    Trial home;
    Person owner = hub.Join(home, 1);
};

TEST_F(WindowTest, RefusesBadParameters) {
    const char* const bad = "im: FAILURE (cluster status 0x3)";
    const char* const invalid = "im: INVALID_COMMAND";
    Bytes offCurve = verifier;
    // The verifier ends with the point's y. Changing that alone takes the point off the curve.
    offCurve.back() ^= 1;
    Bytes noScalar = verifier;
    // The first 32 octets are the scalar, and all ones is more than the order of P-256.
    std::fill_n(noScalar.begin(), 32, uint8_t{0xFF});
    // Two cases break two rules at once, to fix the order of the checks: a salt of 33 octets is
    // reported before a time of 1 s, a discriminator of 4096 before a verifier of 96 octets.
    const struct {
        const char* name;
        Fields fields;
        const char* want;
    } cases[] = {
        {"too few iterations", With(180, verifier, 1, 999, salt), bad},
        {"too many iterations", With(180, verifier, 1, 100001, salt), bad},
        {"short salt", With(180, verifier, 1, 1000, Bytes(15)), bad},
        {"long salt, before a bad time", With(1, verifier, 1, 1000, Bytes(33)), bad},
        {"too short", With(179, verifier, 1, 1000, salt), invalid},
        {"too long", With(901, verifier, 1, 1000, salt), invalid},
        {"discriminator, before a bad verifier", With(180, Bytes(96), 4096, 1000, salt), invalid},
        {"verifier cut short", With(180, Bytes(96), 1, 1000, salt), bad},
        {"no point", With(180, offCurve, 1, 1000, salt), bad},
        {"no scalar", With(180, noScalar, 1, 1000, salt), bad},
        {"no salt", With(180, verifier, 1, 1000), invalid},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(home.Ask(owner, Admin, Open, c.fields), c.want) << c.name;
        EXPECT_FALSE(home.Own->Window()) << c.name;
    }
    Person stranger;
    EXPECT_EQ(home.Ask(stranger, Admin, Open, passcode()), bad);
    // Makes OnWindow fail. The command must then fail too, and leave no window behind.
    home.TransportGone = true;
    EXPECT_EQ(home.Ask(owner, Admin, Open, passcode()), "im: FAILURE");
    EXPECT_FALSE(home.Own->Window());
}

TEST_F(WindowTest, LetsASecondControllerIn) {
    EXPECT_EQ(home.Ask(owner, Admin, Open, passcode(900)), "ok");
    EXPECT_EQ(home.Happened(), "window 77, |");
    EXPECT_EQ(home.Cluster(Admin).Told(), "0x0 0x1 0x2");
    EXPECT_EQ(shown(), "1 1 65521 ");
    EXPECT_EQ(home.Own->Window()->Verifier.MarshalBinary(), verifier);
    EXPECT_EQ(home.Ask(owner, Admin, Open, passcode()), "im: FAILURE (cluster status 0x2)");

    const auto guest = other.Join(home, 2);
    EXPECT_EQ(shown(), "0 null null ");
    EXPECT_EQ(home.Kept.Fabrics.size(), 2u);
    EXPECT_EQ(home.Read(guest, operationalCredentialsID, attribute::CommissionedFabrics), "2");
}

TEST_F(WindowTest, ClosesByItself) {
    home.Ask(owner, Admin, Open, passcode(180));
    home.Happened();
    home.Clock.Advance(180s - 1ms);
    EXPECT_EQ(home.Happened(), "");
    home.Clock.Advance(1ms);
    EXPECT_EQ(home.Happened(), "no window, PASE ends");
    EXPECT_EQ(shown(), "0 null null ");
    EXPECT_FALSE(home.Own->AdmitCommissioner()) << "too late";

    // The old window's time doesn't affect the next one.
    home.Ask(owner, Admin, Open, passcode(200));
    home.Ask(owner, Admin, Revoke);
    home.Ask(owner, Admin, Open, passcode(300));
    // The revoked window would have ended after 200 s.
    home.Clock.Advance(299s);
    EXPECT_TRUE(home.Own->Window());

    // A commissioner who came in time may continue.
    EXPECT_TRUE(home.Own->AdmitCommissioner());
    home.Happened();
    home.Clock.Advance(1s);
    // Unlike above, PASE goes on, because a commissioner was admitted at 299 s. That gave him 60
    // s: 1 s here and 59 s below.
    EXPECT_EQ(home.Happened(), "no window");
    home.Clock.Advance(59s);
    EXPECT_EQ(home.Happened(), "undone, PASE ends");
}

TEST_F(WindowTest, RevokingEndsACommissioning) {
    EXPECT_EQ(home.Ask(owner, Admin, Revoke), "im: FAILURE (cluster status 0x4)");
    home.Ask(owner, Admin, Open, passcode());
    Person phone;
    home.Own->AdmitCommissioner();
    EXPECT_EQ(other.Admit(home, phone), "0x8 {0: 0, 1: 2}");
    home.Happened();
    EXPECT_EQ(home.Ask(owner, Admin, Revoke), "ok");
    // The window and the fabric table change within the command; the rest waits until the answer
    // has left. Fabric 2 goes too, as its commissioning was never completed.
    EXPECT_EQ(home.Happened(), "no window, fabrics, |, removed 2, undone, PASE ends");
    EXPECT_EQ(home.Own->Fabrics()->Get()->size(), 1u);
}

TEST_F(WindowTest, OutlivesItsAdministrator) {
    home.Ask(owner, Admin, Open, passcode(900));
    auto guest = other.Join(home, 2);
    home.Ask(owner, Admin, Open, passcode(900));
    home.Ask(guest, operationalCredentialsID, RemoveFabric, With(1));
    EXPECT_EQ(home.Own->Window()->Discriminator, 77);
    // Fabric 1 opened the window and is gone, so its index is null, while its vendor stays.
    EXPECT_EQ(shown(), "1 null 65521 ");
}

// Otherwise nobody could ever control it again.
TEST_F(WindowTest, WithoutFabricsThePrintedCodeCounts) {
    EXPECT_EQ(home.Ask(owner, Credentials, RemoveFabric, With(1)), "0x8 {0: 0, 1: 1}");
    // The window of Config::Start, with discriminator 3840, opens before the removal is saved and
    // answered.
    EXPECT_EQ(home.Happened(), "window 3840, fabrics, state, |, removed 1");
    EXPECT_TRUE(home.Kept.Fabrics.empty());

    // After another window has ended, the printed code counts again.
    owner = hub.Join(home, 2);
    home.Ask(owner, Admin, Open, passcode());
    home.Ask(owner, Credentials, RemoveFabric, With(2));
    EXPECT_EQ(home.Own->Window()->Discriminator, 77);
    home.Clock.Advance(180s);
    EXPECT_EQ(home.Own->Window()->Discriminator, 3840);

    // It also does when the last fabric is removed during a commissioning by its administrator.
    owner = hub.Join(home, 3);
    home.Ask(owner, generalCommissioningID, ArmFailSafe, With(900, 5));
    home.Happened();
    home.Ask(owner, Credentials, RemoveFabric, With(3));
    // The fail-safe is undone after the answer, and the window that the command has opened must
    // survive that.
    EXPECT_EQ(home.Happened(), "window 3840, fabrics, state, |, undone, removed 3, PASE ends");
    EXPECT_EQ(home.Own->Window()->Discriminator, 3840);
}

// The program ends while a window is open and something still holds a cluster.
TEST_F(WindowTest, NoTimerCallsADestroyedOwner) {
    home.Ask(owner, Admin, Open, passcode());
    home.Own->AdmitCommissioner();
    home.Happened();
    // The probes in `home` still hold the clusters. A late callback would still add its note, as
    // note() skips only the question to the device when Own is null.
    home.Own.reset();
    home.Clock.Advance(1h);
    EXPECT_EQ(home.Happened(), "");
}

// The new window may reach the owner through another thread's change.
TEST_F(WindowTest, OpeningReportsTheOwnersFailure) {
    Config config{.Attestation = *attest::BuiltIn()};
    config.OnWindow = [](const std::optional<Window>&) -> Result<void> { return ErrClosed; };
    const auto device = *Device::Create(std::move(config), home.Clock, home.Kept);
    matter::ClusterProbe general(device->Clusters()[1], home.Clock);
    matter::ClusterProbe admin(device->Clusters()[2], home.Clock);
    admin.Ctx.Subject = owner.Subject;
    std::atomic<bool> done = false;
    const Thread other("writes", [&] {
        while (!done) general.Write(attribute::Breadcrumb, matter::Uint(1));
    });
    int opened = 0;
    for (int round = 0; round < 300; round++) {
        // A success would mean that the other thread got the failure which belongs to this
        // command.
        if (admin.Invoke(Open, passcode()) != "im: FAILURE") opened++;
    }
    done = true;
    EXPECT_EQ(opened, 0);
}

// Windows open, close and expire on several threads. The owner's last call must match the real
// state.
TEST_F(WindowTest, TheOwnerLearnsTheFinalState) {
    Mutex mutex;
    std::optional<Window> last;
    Config config{.Attestation = *attest::BuiltIn()};
    config.OnWindow = [&](const std::optional<Window>& window) -> Result<void> {
        // Slows down reports of an opening only. A close reported by another thread could then
        // overtake it, and `last` would keep a window that is gone.
        if (window) std::this_thread::sleep_for(std::chrono::microseconds(200));
        const MutexLock lock(mutex);
        last = window;
        return {};
    };
    const auto device = *Device::Create(std::move(config), home.Clock, home.Kept);
    const auto cluster = device->Clusters()[2];
    const auto ask = [&](uint32_t command, int discriminator) {
        const auto fields = matter::Value([&](tlv::Writer& to) {
            to.StartStruct();
            passcode(180, discriminator)(to);
            to.End();
        });
        dm::Ctx ctx;
        ctx.Subject = owner.Subject;
        static_cast<void>(cluster->Invoke(ctx, command, fields));  // others may be faster
    };
    for (int round = 0; round < 30; round++) {
        {
            // The two openers use different numbers, such as 5 and 105 in round 5, so a report of
            // the wrong one is noticed.
            const Thread one("opens", [&] { ask(Open, round); });
            const Thread two("opens too", [&] { ask(Open, 100 + round); });
            const Thread three("revokes", [&] { ask(Revoke, 0); });
            // Lets a window expire on this thread while the others open and revoke.
            home.Clock.Advance(180s);
        }
        const auto now = device->Window();
        ASSERT_EQ(now.has_value(), last.has_value());
        if (now) ASSERT_EQ(now->Discriminator, last->Discriminator);
        // Otherwise a window left open could make both openers of the next round fail.
        ask(Revoke, 0);
    }
}

}  // namespace
}  // namespace tarnwel::device
