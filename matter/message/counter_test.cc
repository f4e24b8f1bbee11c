/*
 * Tests the numbering of sent messages and the refusal of repeated ones. Most of the work is in a
 * table: each row runs a list of counters through a fresh peer, verifying each and committing
 * those that pass, and compares the string of results. A further test covers a peer that hasn't
 * been heard before, where the first counter is either refused or taken on trust.
 */
#include "matter/message/counter.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"
#include "tests/kit/random.h"

namespace tarnwel::message {
namespace {

TEST(LocalCounter, StartsBelow2To28AndNeverWraps) {
    kit::ScriptedRandom random({0xFE});
    // Four octets of 0xFE make 0xFEFEFEFE; the mask leaves 0x0EFEFEFE, and Next returns one more.
    EXPECT_EQ(*LocalCounter(random).Next(), 0x0EFEFEFFU);

    LocalCounter counter(0xFFFFFFFE);
    EXPECT_EQ(*counter.Next(), 0xFFFFFFFF);
    EXPECT_EQ(counter.Next().error().Text(), ErrCounterExhausted.Text);
    EXPECT_EQ(counter.Next().error().Text(), ErrCounterExhausted.Text);
}

enum class Order { Unicast, Group, Unencrypted };

// Shows the result for each counter in turn, and commits the good ones: "+" good, "-" duplicate.
std::string received(Order order, uint32_t start, std::initializer_list<uint32_t> counters) {
    PeerCounter peer;
    // `start` itself counts as received, while the counters just below it are still open.
    peer.Sync(start);
    std::string all;
    for (const auto counter : counters) {
        const auto result = order == Order::Unicast ? peer.VerifyEncryptedUnicast(counter)
                            : order == Order::Group ? peer.VerifyGroup(counter)
                                                    : peer.VerifyUnencrypted(counter);
        all += result ? "+" : "-";
        if (!result) {
            // The peer is synchronised, so no other error may appear.
            EXPECT_TRUE(Is(result.error(), ErrDuplicateCounter));
        } else if (order == Order::Unicast) {
            peer.CommitEncryptedUnicast(counter);
        } else if (order == Order::Group) {
            peer.CommitGroup(counter);
        } else {
            peer.CommitUnencrypted(counter);
        }
    }
    return all;
}

TEST(PeerCounter, AcceptsEachMessageOnce) {
    // The rows around 32 and 33 pin down the window's edge. After a move from 100 to 132, 100 is
    // 32 behind and known as received, and 99 is too old. In the group row, 5 lies 21 after
    // 0xFFFFFFF0; then 0xFFFFFFE5 is 32 behind and passes, and 0xFFFFFFE4 is 33 behind and
    // doesn't. In the last row, 4000 resets the peer, so 5000 is ahead again and passes a second
    // time.
    const struct {
        const char* name;
        Order order;
        uint32_t start;
        std::initializer_list<uint32_t> counters;
        const char* want;
    } cases[] = {
        {"a new session", Order::Unicast, 0, {0, 1, 3, 2, 2, 3, 4}, "-+++--+"},
        {"the window's end", Order::Unicast, 100, {68, 68, 67, 99, 100}, "+--+-"},
        {"a unicast counter doesn't go round",
         Order::Unicast,
         0xFFFFFFF0,
         {5, 0xFFFFFFFF, 6},
         "-+-"},
        {"moved by 32", Order::Unicast, 100, {132, 100, 101, 131, 99}, "+-++-"},
        {"moved by 33", Order::Unicast, 100, {133, 101, 132, 100}, "+++-"},
        {"far ahead", Order::Unicast, 100, {99, 0x90000000, 99}, "++-"},
        {"a group's counter goes round",
         Order::Group,
         0xFFFFFFF0,
         {5, 0xFFFFFFF0, 0xFFFFFFF1, 0xFFFFFFE5, 0xFFFFFFE4},
         "+-++-"},
        {"a peer that started again",
         Order::Unencrypted,
         5000,
         {4000, 4000, 4001, 3999, 4001, 5000},
         "+-++-+"},
    };
    for (const auto& c : cases) EXPECT_EQ(received(c.order, c.start, c.counters), c.want) << c.name;
}

TEST(PeerCounter, FirstContact) {
    PeerCounter peer;
    EXPECT_EQ(peer.VerifyEncryptedUnicast(1).error().Text(), ErrNotSynced.Text);
    EXPECT_EQ(peer.VerifyGroup(1).error().Text(), ErrNotSynced.Text);
    // A refused counter must not synchronise the peer.
    EXPECT_FALSE(peer.Synced());

    // 0 is also the initial `max`, so this passes only because being synchronised is kept apart
    // from the counter.
    EXPECT_TRUE(peer.VerifyOrTrustFirstGroup(0));
    EXPECT_TRUE(peer.Synced());
    // Refused without any commit in between, because trusting the first counter has recorded it.
    EXPECT_FALSE(peer.VerifyOrTrustFirstGroup(0));

    PeerCounter clear;
    EXPECT_TRUE(clear.VerifyUnencrypted(7));
    EXPECT_FALSE(clear.VerifyUnencrypted(7));
}

}  // namespace
}  // namespace tarnwel::message
