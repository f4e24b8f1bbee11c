#include "base/line_reader.h"

#include <gtest/gtest.h>

#include "tests/kit/clock.h"
#include "tests/kit/stream.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

TEST(LineReader, GivesTheSameLinesInPiecesOfEverySize) {
    const struct {
        std::string_view input;
        const char* end;
        const char* want;
    } cases[] = {
        {"", "\n", ""},
        {"a\r\n\nb\rc\nlast", "\n", "[a][][b\rc][last]"},
        {"1234\r\n12345\nok\n", "\n", "[1234](line too long)[ok]"},
        {"1234567890123\nok\n1234567", "\n", "(line too long)[ok](line too long)"},
        {"PWON\rMV50\r", "\r", "[PWON][MV50]"},
    };
    kit::FakeClock clock;
    for (const auto& c : cases) {
        for (size_t piece = 1; piece <= c.input.size() + 1; piece++) {
            const auto stream = kit::MemoryStream::Of(AsBytes(c.input));
            stream->SetPieces(piece);
            LineReader reader(*stream, 4, c.end);
            std::string got;
            for (;;) {
                const auto line = reader.Next(Context::Root(clock));
                if (!line && Is(line.error(), ErrEnd)) break;
                got += line ? "[" + *line + "]" : "(" + line.error().Text() + ")";
            }
            EXPECT_EQ(got, c.want) << "in pieces of " << piece;
        }
    }
}

TEST(LineReader, LosesNothingToATimeoutOrToReadingAhead) {
    kit::FakeClock clock;
    const auto root = Context::Root(clock);
    const auto ends = kit::MemoryStream::Pair();
    LineReader reader(*ends.first, 100);
    ASSERT_TRUE(ends.second->Write(root, AsBytes("first\nsec")));
    EXPECT_EQ(reader.Next(root).value(), "first");
    EXPECT_TRUE(Is(reader.Next(Scope(root, 0s)).error(), ErrTimeout));
    ASSERT_TRUE(ends.second->Write(root, AsBytes("ond\nbodythird\n")));
    EXPECT_EQ(reader.Next(root).value(), "second");
    Bytes body(4);
    EXPECT_EQ(reader.Read(root, body).value(), 4U);
    EXPECT_EQ(AsText(body), "body");
    EXPECT_EQ(reader.Next(root).value(), "third");
}

}  // namespace
}  // namespace tarnwel
