/*
 * Checks which resumption records stay, by storing records whose IDs differ in the first octet and
 * listing those octets from oldest to newest.
 */
#include <gtest/gtest.h>

#include "base/text.h"
#include "matter/transport/credentials.h"

namespace tarnwel::transport {
namespace {

std::shared_ptr<const sigma::Fabric> fabric(uint8_t index, uint64_t id) {
    return std::make_shared<sigma::Fabric>(sigma::Fabric{
        .Key = crypto::P256Key::Generate(), .FabricID = id, .NodeID = 1, .Index = index});
}

sigma::Resumption record(const sigma::Fabric& of, uint64_t peer, uint8_t id) {
    sigma::Resumption made;
    made.ID = {id};
    made.FabricIndex = of.Index;
    made.RootKey = Copy(of.Root.PublicKey);
    made.FabricID = of.FabricID;
    made.NodeID = of.NodeID;
    made.PeerNodeID = peer;
    return made;
}

std::string ids(const resumptions& kept) {
    std::string text;
    for (const auto& one : kept.all()) text += Format("{} ", one.ID[0]);
    return text;
}

TEST(Resumptions, OneForEachPeerOfAFabricThatIsStillThere) {
    const auto home = fabric(1, 0xA);
    const auto other = fabric(2, 0xB);
    resumptions kept({record(*home, 7, 1), record(*other, 7, 2), record(*home, 8, 3)});
    // Replaces record 1, which has the same fabric and peer. Record 2 has the same peer on another
    // fabric and stays.
    kept.keep(record(*home, 7, 4));
    EXPECT_EQ(ids(kept), "2 3 4 ");
    EXPECT_FALSE(kept.find(sigma::ResumptionID{1}));
    EXPECT_EQ(kept.find(*other, 7)->ID[0], 2);

    // Takes over index 2 with another fabric ID, so the old fabric's record must neither be found
    // nor kept.
    const auto successor = fabric(2, 0xC);
    EXPECT_FALSE(kept.find(*successor, 7));
    EXPECT_TRUE(kept.keepOnly({home, successor}));
    EXPECT_EQ(ids(kept), "3 4 ");
}

TEST(Resumptions, TheNewestStay) {
    const auto home = fabric(1, 0xA);
    resumptions kept({});
    // The 65th record is one too many and pushes out that of peer 1.
    for (uint8_t peer = 1; peer <= 65; peer++) kept.keep(record(*home, peer, peer));
    ASSERT_EQ(kept.all().size(), 64U);
    EXPECT_EQ(kept.all().front().PeerNodeID, 2U);
}

}  // namespace
}  // namespace tarnwel::transport
