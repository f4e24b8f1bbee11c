/*
 * Checks that cutting and cleaning a text leave its characters whole, also beside an octet that is
 * not UTF-8.
 */
#include "base/utf8.h"

#include <gtest/gtest.h>

#include "base/join.h"

namespace tarnwel {
namespace {

TEST(Utf8, IsCutBetweenCharacters) {
    const std::string_view text = "aä😀\xe2z";
    EXPECT_EQ(CountCharacters(text), 5U);
    // The characters end at octets 1, 3, 7, 8 and 9; a limit in between gives the shorter text.
    const size_t limits[] = {0, 1, 2, 3, 6, 7, 8, 9};
    EXPECT_EQ(JoinTexts(limits, "|", [&](size_t max) { return CutUtf8(text, max); }),
              "|a|a|aä|aä|aä😀|aä😀\xe2|aä😀\xe2z");
    EXPECT_EQ(FirstCharacters(text, 3), "aä😀");
    EXPECT_EQ(FirstCharacters(text, 6), text);
}

TEST(Utf8, OneLine) {
    EXPECT_EQ(OneLine("\n ä \r\n\x1b[2J\u009bb\t"), "ä [2J b");
    // The limit of 300 falls inside the ä, which goes whole.
    EXPECT_EQ(OneLine(std::string(299, 'x') + "äy"), std::string(299, 'x') + "…");
}

}  // namespace
}  // namespace tarnwel
