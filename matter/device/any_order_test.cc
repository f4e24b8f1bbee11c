// Invariants that hold in whatever order commissioners, administrators and the clock act.

#include <gtest/gtest.h>

#include <random>

#include "matter/device/trial_test.h"

namespace tarnwel::device {
namespace {

using namespace std::chrono_literals;

// People act at random. Most of what they try is refused.
class AnyOrder : public testing::TestWithParam<unsigned> {
protected:
    // Gives 0 to limit - 1, so limit must not be 0. The generator is seeded with the test's
    // parameter, which makes a failing run repeatable.
    size_t below(size_t limit) { return random() % limit; }

    // The commissioner, or the administrator of a fabric that the device has joined or is joining.
    Person& somebody() {
        // The list includes a fabric that is still joining, because identities are published
        // before they are kept. With both a commissioner and fabrics present, each side acts about
        // half of the time.
        const auto fabrics = home.Own->Fabrics()->Get();
        if (fabrics->empty() || (phone && below(2) == 0)) return phone ? *phone : admit();
        admin = Person::OfFabric(fabrics->at(below(fabrics->size()))->Index, 0xAB);
        return admin;
    }

    // Needs an open window, or the expectation fails. A commissioner who was there before is
    // replaced.
    Person& admit() {
        EXPECT_TRUE(home.Own->AdmitCommissioner());
        return phone.emplace();
    }

    void act() {
        // The start window stays closed while a fail-safe is armed. With no commissioner and no
        // fabric either, time is the one thing that can move the device on, 60 s at a step.
        if (!phone && home.Own->Fabrics()->Get()->empty() && !home.Own->Window()) {
            home.Clock.Advance(60s);  // nobody is left to end the fail-safe
            return;
        }
        Person& by = somebody();
        const auto& hub = hubs[below(std::size(hubs))];
        // The numbers 10 and 11 fall to the default, so completing is twice as likely as a single
        // case, and so is adding a fabric with 7 and 8. Otherwise few fabrics would ever be
        // finished.
        switch (below(12)) {
            case 0: home.Ask(by, General, ArmFailSafe, With(below(2) * 100, 1)); break;
            case 1: home.Ask(by, Admin, 0, With(180, verifier, 77, 1000, Bytes(16))); break;
            case 2: home.Ask(by, Admin, 2); break;
            // Up to 199 s, enough to outlast both a fail-safe of 100 s and a window of 180 s.
            case 3: home.Clock.Advance(below(200) * 1s); break;
            case 4: home.Ask(by, Credentials, RemoveFabric, With(by.Subject.FabricIndex)); break;
            case 5: home.Ask(by, Credentials, UpdateFabricLabel, With("")); break;
            case 6: certify(by, hub, true); break;
            case 7:
            case 8: certify(by, hub, false); break;
            case 9:
                if (home.Own->Window()) admit();
                break;
            default: home.Ask(by, General, CommissioningComplete); break;
        }
    }

    void certify(Person& by, const Controller& hub, bool update) {
        home.Ask(by, General, ArmFailSafe, With(100, 1));
        const auto answer = home.Ask(by, Credentials, CSRRequest, With(Nonce, update));
        // A refused request has no signing request in its answer, so there is no key to certify.
        if (answer.starts_with("im: ")) return;
        const auto noc = hub.Authority.Admit(1 + below(9), KeyOf(answer));
        if (update) {
            home.Ask(by, Credentials, UpdateNOC, With(noc));
            return;
        }
        home.Ask(by, Credentials, AddTrustedRootCertificate, With(hub.Authority.Root()));
        home.Ask(by, Credentials, AddNOC, With(noc, std::nullopt, IPK, 0xAB, 1));
    }

    // Puts index, certificate and public key of the fabrics in one text, so that two devices can
    // be compared and a mismatch can be read.
    static std::string identities(const Device& of) {
        std::string text;
        for (const auto& one : *of.Fabrics()->Get()) {
            text += Format("{} {} {}\n", one->Index, Hex(one->NOC), Hex(one->Key.Public()));
        }
        return text;
    }

    std::mt19937 random{GetParam()};
    // Made with the same 1000 iterations and 16-byte salt that the request for a window passes
    // along.
    const Bytes verifier = spake2p::NewVerifier(34567890, Bytes(16), 1000)->MarshalBinary();
    const Controller hubs[3] = {Controller(1), Controller(2), Controller(3)};
    Trial home;
    std::optional<Person> phone;  // while the commissioner's session lasts
    Person admin;
};

TEST_P(AnyOrder, TheDeviceMatchesItsSavedStateAndStaysReachable) {
    for (int round = 0; round < 12; round++) {
        for (size_t steps = below(40); steps > 0; steps--) {
            act();
            if (home.Happened().find("PASE ends") != std::string::npos) phone.reset();
            // The device could be restarted after any step, so what it has saved must be loadable
            // at each of them.
            ASSERT_TRUE(Device::Create({.Attestation = *attest::BuiltIn()}, home.Clock, home.Kept));
            ASSERT_EQ(home.Kept.ACL.size(), home.Kept.Fabrics.size())
                << "one administrator for each fabric";
        }

        // Everybody leaves.
        home.Clock.Advance(longestFailSafe);
        if (phone) EXPECT_NE(home.Happened().find("PASE ends"), std::string::npos);
        phone.reset();
        // A second device started from the saved state must have the same identities. Unfinished
        // work that survived in memory, or a saved change that didn't take effect, would show
        // here.
        ASSERT_EQ(identities(*home.Own), identities(*Trial(home.Kept).Own));
        const auto window = home.Own->Window();
        ASSERT_EQ(window.has_value(), home.Kept.Fabrics.empty());
        if (window) ASSERT_EQ(window->Discriminator, 3840);
    }
}

INSTANTIATE_TEST_SUITE_P(Seeds, AnyOrder, testing::Values(1, 2, 3));

}  // namespace
}  // namespace tarnwel::device
