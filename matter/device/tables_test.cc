/*
 * Compares the description of each cluster of a device, as a probe gives it, with a table written
 * out here.
 */
#include <gtest/gtest.h>

#include "matter/device/trial_test.h"

namespace tarnwel::device {
namespace {

// The server relies on these tables alone: one wrong letter lets a guest take over the device.
TEST(Tables, MatchTheStandardAndTheClusters) {
    const char* const tables[] = {
        "1f r2 f0: 0/A=A[],fabric 2 3 4; events 0/A",
        "30 r2 f0: 0=A 1 2 3 4; commands 0/A 2/A 4/A,fabric; answers 1 3 5",
        "3c r1 f0: 0 1 2; commands 0/A,timed 2/A,timed",
        ("3e r1 f0: 0/A[],fabric 1[],fabric 2 3 4[] 5; "
         "commands 0/A 2/A 4/A 6/A 7/A,fabric 9/A,fabric a/A b/A; answers 1 3 5 8"),
        ("3f r2 f0: 0=M[],fabric 1[],fabric 2 3; "
         "commands 0/A,fabric 1/A,fabric 3/A,fabric 4/A,fabric; answers 2 5"),
        ("4 r4 f1: 0; commands 0/M,fabric 1,fabric 2,fabric 3/M,fabric 4/M,fabric 5/M,fabric; "
         "answers 0 1 2 3"),
    };
    Trial home;
    auto clusters = home.Own->Clusters();
    // Groups comes from a call of its own, so it is appended, and its table has to stay last.
    clusters.push_back(home.Own->Groups(nullptr));
    // Tables are matched by position alone. With unequal sizes the loop would read past the end or
    // leave tables unchecked, so the test stops here.
    ASSERT_EQ(clusters.size(), std::size(tables));
    for (size_t i = 0; i < clusters.size(); i++) {
        matter::ClusterProbe probe(clusters[i], home.Clock);
        EXPECT_EQ(probe.Table(), tables[i]);
        EXPECT_EQ(probe.Untruths(), "") << tables[i];
    }
}

}  // namespace
}  // namespace tarnwel::device
