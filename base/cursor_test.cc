/*
 * Cuts a message of eight octets at each length and checks that one look at Failed after all reads
 * tells a cut message from the whole one.
 */
#include "base/cursor.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace tarnwel {
namespace {

TEST(Cursor, AMessageCutAnywhereFails) {
    const Bytes message = {0x01, 0x02, 0x03, 0x00, 0x02, 'h', 'i', 0xff};
    for (size_t size = 0; size <= message.size(); size++) {
        const Bytes cut = Copy(ByteView(message).first(size));
        Cursor in(cut);
        const auto kind = in.Octet();
        // The octets 02 03, lowest first, give 0x302.
        const auto id = in.Little<uint16_t>();
        // If the length itself is cut, it reads as 0 and the name is empty.
        const auto name = in.Text(in.Big<uint16_t>());
        const auto last = in.Big<int8_t>();
        EXPECT_TRUE(in.AtEnd());
        ASSERT_EQ(in.Failed(), size < message.size());
        if (in.Failed()) {
            EXPECT_EQ(last, 0);
        } else {
            EXPECT_EQ(Format("{} {:x} {} {}", kind, id, name, last), "1 302 hi -1");
        }
    }
}

}  // namespace
}  // namespace tarnwel
