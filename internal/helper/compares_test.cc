/*
 * Tests comparisons first through isMet alone and then through a whole trial home. The home tests
 * write settings to the contact's endpoint, move the clock and look at whether the contact is
 * closed, which means that the comparison is false. They cover when values are looked at, what
 * becomes of a saved result after new settings or a restart, and a write that arrives in the
 * middle of a tick.
 */
#include "internal/helper/compares.h"

#include <gtest/gtest.h>

#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

using matter::Int;
using matter::Text;
using matter::Uint;

TEST(Compares, AMarginKeepsTheResult) {
    // Offset and margin are in hundredths: a limit of 20 and a margin of 1. A result that holds
    // ends at exactly 19 for above and 21 for below.
    const Compare above{.Op = 1, .Offset = 2000, .Margin = 100};
    const Compare below{.Op = 2, .Offset = 2000, .Margin = 100};
    const struct {
        Compare compare;
        std::optional<double> a;
        std::optional<double> b;
        bool holds;
        bool want;
    } cases[] = {
        {above, 20.5, 0, false, true},          {above, 20, 0, false, false},
        {above, 19.01, 0, true, true},          {above, 19, 0, true, false},
        {below, 19.5, 0, false, true},          {below, 20, 0, false, false},
        {below, 20.99, 0, true, true},          {below, 21, 0, true, false},
        {above, 30, 9.9, false, true},          {above, std::nullopt, 0, true, false},
        {above, 30, std::nullopt, true, false}, {{}, 30, 0, true, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(isMet(c.compare, c.a, c.b, c.holds), c.want)
            << "op " << c.compare.Op << ", a " << c.a.value_or(-1) << ", held " << c.holds;
    }
}

constexpr uint16_t contact = 1002;  // comparison 2's
enum Attribute : uint32_t { A = 26, B, Op, Offset, Margin };

TEST(Compares, FollowValuesEveryTenSeconds) {
    Trial home({.Numbers = 1, .Compares = 2});
    EXPECT_EQ(home.Write(contact, A, Text("number:1/10")), "ok");
    EXPECT_EQ(home.Write(contact, Op, Uint(1)), "ok");
    EXPECT_EQ(home.Write(contact, Offset, Int(500)), "ok");
    home.Dim(401, 254);
    home.Advance(9s);
    EXPECT_TRUE(home.IsClosed(contact));
    // The contact was still closed after 9 s. This write compares at once and also starts the ten
    // seconds anew, so the lower level set next is noticed 10 s from here. The wall clock's step
    // back has no part in it.
    EXPECT_EQ(home.Write(contact, Margin, Uint(100)), "ok");  // compares at once
    EXPECT_FALSE(home.IsClosed(contact));
    home.Dim(401, 1);
    home.Clock.StepWall(-1h);
    home.Advance(9s);
    EXPECT_FALSE(home.IsClosed(contact));
    home.Advance(1s);
    EXPECT_TRUE(home.IsClosed(contact));
}

TEST(Compares, NewSettingsStartWithoutTheMargin) {
    State saved;
    saved.Numbers[1] = {.Level = 128};  // the number 50
    saved.Compares[2] = {.A = "number:1", .Op = 1, .Offset = 4900, .Margin = 200};
    Trial home({.Numbers = 1, .Compares = 2}, saved);
    home.Advance(1s);
    EXPECT_FALSE(home.IsClosed(contact));
    home.Write(contact, Margin, Uint(200));
    EXPECT_FALSE(home.IsClosed(contact));
    // 50 is not above 50. Had the old result been kept, the margin of 2 would have lowered the
    // limit to 48 and left the contact open.
    home.Write(contact, Offset, Int(5000));
    EXPECT_TRUE(home.IsClosed(contact));
}

// Otherwise each restart would run the home's rules again.
TEST(Compares, TheLastAnswerStandsUntilTheValuesAreKnown) {
    State saved;
    saved.Compares[2] = {.A = "home:a/b", .Op = 1, .Offset = 1000, .Margin = 200, .Holds = true};
    std::optional<Reading> told;
    const auto begin = [&](Trial& home) {
        home.Own->SetHomeValues([&](const auto&, const auto&) { return told; });
        EXPECT_FALSE(home.IsClosed(contact));
        // Looking only at the end would miss a contact that closed and opened again, so a report
        // from its cluster fails the test.
        home.OnChange = [](const dm::Change& change) {
            EXPECT_NE(change.Path.Cluster, booleanStateCluster);
        };
        home.Advance(2h);
        EXPECT_FALSE(home.IsClosed(contact));
        home.OnChange = nullptr;
    };
    Trial silent({.Compares = 2}, saved);
    begin(silent);
    silent.Advance(10s);
    EXPECT_TRUE(silent.IsClosed(contact)) << "nobody will tell it any more";

    Trial home({.Compares = 2}, saved);
    // 9 is above 10 less the margin of 2, but not above 10 itself. The contact stays open only if
    // the saved result was taken over.
    told = {9, home.Clock.Now().Mono + 1h};
    begin(home);
    told.reset();
    home.Advance(10s);
    EXPECT_TRUE(home.IsClosed(contact));
    EXPECT_EQ(home.Saved.find("holds"), std::string::npos);
}

TEST(Compares, ATickDoesNotUndoANewerResult) {
    const Compare always{.A = "number:1", .Op = 1, .Offset = -100};
    Trial home({.Numbers = 1, .Compares = 2}, {.Compares = {{1, always}, {2, always}}});
    // The tick has found that both are true, but has handled only the first.
    home.OnChange = [&](const dm::Change& change) {
        if (change.Path.Endpoint != contact - 1) return;
        // Cleared before the write, so that the changes it causes don't come back here. The write
        // itself needs the helper's mutex, so reports must be sent after its release.
        home.OnChange = nullptr;
        home.Write(contact, Op, Uint(0));
    };
    home.Advance(1s);
    EXPECT_FALSE(home.IsClosed(contact - 1));
    EXPECT_TRUE(home.IsClosed(contact));
}

TEST(Compares, SettingsHaveLimits) {
    Trial home({.Compares = 2});
    const struct {
        uint32_t attribute;
        tlv::Node value;
    } cases[] = {
        {A, Text("number:50")},
        {B, Text("3")},
        {A, Text(std::string(201, 'x'))},
        {Op, Uint(3)},
        {Op, Int(-1)},
        {Offset, Int(-100000001)},
        {Margin, Int(-1)},
        {Margin, Uint(100000001)},
    };
    // The numbers lie just outside their ranges, and the long text is one byte over the 200
    // allowed.
    for (const auto& c : cases) {
        EXPECT_EQ(home.Write(contact, c.attribute, c.value), "im: CONSTRAINT_ERROR") << c.attribute;
    }
    EXPECT_EQ(home.Write(contact, A, Uint(1)), "im: INVALID_DATA_TYPE");
    EXPECT_EQ(home.Happened(), "");
    // Comparisons are set up with AnyInteger, so a signed 2 is accepted for an unsigned setting,
    // and the -1 above fails for its range and not for its type.
    EXPECT_EQ(home.Write(contact, Op, Int(2)), "ok");
}

}  // namespace
}  // namespace tarnwel::helper
