/*
 * Reads five octets in threes, from a stream that hands out smaller pieces, so that ReadFull has
 * to ask repeatedly.
 */
#include "base/stream.h"

#include <gtest/gtest.h>

#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel {
namespace {

TEST(ReadFull, TellsTheEndFromACutMessage) {
    kit::FakeClock clock;
    const Context context = Context::Root(clock);
    const auto stream = kit::MemoryStream::Of(AsBytes("hello"));
    stream->SetPieces(2);
    Bytes three(3);
    EXPECT_EQ(kit::Show(ReadFull(context, *stream, three)), "ok");
    EXPECT_EQ(AsText(three), "hel");
    // Only "lo" was left: two octets of three, then the end.
    EXPECT_EQ(kit::Show(ReadFull(context, *stream, three)), "unexpected end of input");
    EXPECT_EQ(kit::Show(ReadFull(context, *stream, three)), "end of input");
    // Nothing is asked for, so even an ended stream gives success.
    EXPECT_EQ(kit::Show(ReadFull(context, *stream, {})), "ok");
}

}  // namespace
}  // namespace tarnwel
