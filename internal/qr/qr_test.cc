/*
 * Checks symbols in two ways: against fixed values for size, codewords, modules and masks, and by
 * having zbarimg read the pictures back. The helpers build texts of exact length, write PNG files
 * into a temporary folder and return what the reader finds there. Results are compared as lists,
 * so the file names must sort in the order in which the pictures were written.
 */
#include "internal/qr/qr.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/qr/codewords.h"
#include "platform/process/child.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"

namespace tarnwel::qr {
namespace {

// A text for each mode.
constexpr std::string_view octets = "The quick brown fox; ";
// Each of these characters is in the alphanumeric set, while the small letters above force octets.
constexpr std::string_view alphanumeric = "MT:0123456789 ABCXYZ$%*+-./";

// Appends whole pieces and cuts off the excess. The piece must not be empty unless the length is
// 0, or the loop would not end.
std::string repeated(std::string_view piece, size_t length) {
    std::string text;
    while (text.size() < length) text += piece;
    return text.substr(0, length);
}

// "version 3 Q", or the error.
std::string sizeOf(std::string_view text, Level level) {
    const auto code = Encode(text, level);
    if (!code) return code.error().Text();
    return Format("version {} {}", code->Version, "LMQH"[static_cast<size_t>(code->Level)]);
}

// Most lengths lie at a limit. Version 1 holds 7 octets at H, 11 at Q and 14 at M, so 8 moves to Q
// and 15 needs version 2, where Q holds 20 but H only 14.
TEST(Qr, UsesTheSmallestSymbolAndItsHighestLevel) {
    const struct {
        const char* piece;
        size_t length;
        const char* want;  // for level M
    } cases[] = {
        {"a", 0, "version 1 H"},         {"a", 7, "version 1 H"},
        {"a", 8, "version 1 Q"},         {"a", 14, "version 1 M"},
        {"a", 15, "version 2 Q"},        {"a", 213, "version 10 M"},
        {"a", 214, "qr: text too long"}, {"A", 311, "version 10 M"},
        {"A", 312, "qr: text too long"}, {"MT:Y.K90AFN00KA0648G00", 22, "version 2 Q"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(sizeOf(repeated(c.piece, c.length), Level::M), c.want) << c.piece << c.length;
    }
    EXPECT_EQ(sizeOf("", static_cast<Level>(4)), "qr: bad level");
}

// The usual worked example. A reader would correct some wrong codewords silently.
TEST(Qr, HasTheRightCodewords) {
    // This calls codewords directly, since Encode would raise these 11 characters from M to Q,
    // which holds 16 in version 1.
    EXPECT_EQ(Hex(codewords("HELLO WORLD", 1, Level::M)),
              "205b0b78d172dc4d4340ec11ec11ec11"
              "c4232777ebd7e7e25d17");
}

// The symbol and the masks of the next test come from the standard's rules, without this code. A
// reader accepts any mask, and needs only one of the format's two copies.
TEST(Qr, DrawsEveryModule) {
    EXPECT_EQ(Encode("MT:Y.K90AFN00KA0648G00", Level::M)->Text(0, false),
              "█▀▀▀▀▀█ ▀▀▀▀█ ▀ ▄ █▀▀▀▀▀█\n"
              "█ ███ █ ██ ██▄▀▀  █ ███ █\n"
              "█ ▀▀▀ █ ▄▀ ██  ▄  █ ▀▀▀ █\n"
              "▀▀▀▀▀▀▀ █▄▀▄█▄▀▄█ ▀▀▀▀▀▀▀\n"
              " █ █ ▀▀██▄ █▄▄▀▄▀▀▀▀ ▀█ █\n"
              " ▄ ▄▄ ▀▀██ ▄▀█▀▄  ▀██▀▄▄▄\n"
              "▀▄▀ ▄▀▀▀ ▀  ▀▄█▄██▄▄ ▀▀▀▄\n"
              "▀▄▄██▄▀█▀█  ▀ █▄▀▀▀█ ██▀▄\n"
              "▀▀ ▀▀▀▀ ███ ▀▄█ █▀▀▀█ ▄█▄\n"
              "█▀▀▀▀▀█ █▄▄▀ ▀▀▀█ ▀ █▄▀ █\n"
              "█ ███ █ ▄█▄█▄ ▀███▀█▀▄▄█ \n"
              "█ ▀▀▀ █ ▄ ▀▄▀█▄▄▄▀▀▀▄▀▄ █\n"
              "▀▀▀▀▀▀▀    ▀ ▀▀ ▀▀▀ ▀▀▀ ▀\n");
}

TEST(Qr, TakesTheMaskWithTheLowestPenalty) {
    const auto masksOf = [](std::string_view piece) {
        std::string masks;
        // The 31 lengths from 0 to 210 give one digit each, so a wrong digit at index n points to
        // the length 7 * n.
        for (size_t length = 0; length <= 210; length += 7) {
            masks += std::to_string(Encode(repeated(piece, length), Level::M)->Mask);
        }
        return masks;
    };
    EXPECT_EQ(masksOf(octets), "6121736424262667123216252222222");
    EXPECT_EQ(masksOf(alphanumeric), "6373630164011236323111030511101");
    EXPECT_EQ(Encode("41", Level::M)->Mask, 4);  // 7 would have the same penalty
}

// The texts that zbarimg reads from the folder's pictures, sorted by file name.
std::vector<std::string> readPictures(const kit::TemporaryFolder& folder) {
    // The folder becomes $0 and stays in quotes, while the pattern outside them is expanded by the
    // shell in sorted order. All symbologies but QR codes are switched off, and --raw leaves only
    // the text.
    const char* const script = R"(zbarimg -q --raw --nodbus -Sdisable -Sqrcode.enable "$0"/*.png)";
    kit::FakeClock clock;
    const auto run = process::Run(Context::Root(clock), "sh", {"-c", script, folder.Path()});
    if (!run) return {run.error().Text()};
    const auto lines = Split(run->Output, '\n');
    return {lines.begin(), lines.end() - 1};
}

void write(const kit::TemporaryFolder& folder, const std::string& name,
           const picture::Grey& image) {
    folder.Write(name, AsText(picture::EncodePng(image)));
}

// The longest text of each version at each level, in both modes, from the standard's table.
TEST(Qr, IsReadByAnotherProgramInEverySize) {
    const struct {
        std::string_view piece;
        Level level;
        size_t longest[10];  // by version
    } cases[] = {
        {octets, Level::L, {17, 32, 53, 78, 106, 134, 154, 192, 230, 271}},
        {octets, Level::M, {14, 26, 42, 62, 84, 106, 122, 152, 180, 213}},
        {octets, Level::Q, {11, 20, 32, 46, 60, 74, 86, 108, 130, 151}},
        {octets, Level::H, {7, 14, 24, 34, 44, 58, 64, 84, 98, 119}},
        {alphanumeric, Level::L, {25, 47, 77, 114, 154, 195, 224, 279, 335, 395}},
        {alphanumeric, Level::M, {20, 38, 61, 90, 122, 154, 178, 221, 262, 311}},
        {alphanumeric, Level::Q, {16, 29, 47, 67, 87, 108, 125, 157, 189, 221}},
        {alphanumeric, Level::H, {10, 20, 35, 50, 64, 84, 93, 122, 143, 174}},
    };
    const kit::TemporaryFolder folder;
    std::vector<std::string> want;
    for (const auto& c : cases) {
        for (int version = 1; version <= 10; version++) {
            const auto text = repeated(c.piece, c.longest[version - 1]);
            const auto code = Encode(text, c.level);
            ASSERT_TRUE(code && code->Version == version && code->Level == c.level) << text;
            // An "A" belongs to both modes, so the longer text keeps its mode and exceeds the
            // limit by just one character.
            EXPECT_FALSE(fits(text + 'A', version, c.level)) << text;
            // The 80 names run from 100.png to 179.png; three digits throughout make the sorted
            // order match want.
            write(folder, Format("{}.png", 100 + want.size()), code->Image(3, 4));
            want.push_back(text);
        }
    }
    EXPECT_EQ(readPictures(folder), want);
}

// The terminal's picture, with one pixel for half a character.
picture::Grey screenOf(const std::string& text) {
    const auto lines = Split(text, '\n');
    const size_t height = lines.size() - 1;
    // A line is two modules high, and each module becomes 4 by 4 pixels. The symbol with its
    // margin is 33 modules wide and takes 17 lines, so a square of 34 modules has room for it.
    picture::Grey screen(height * 2 * 4, height * 2 * 4);
    const auto darken = [&](size_t column, size_t row) {
        for (size_t i = 0; i < 16; i++) screen.At(column * 4 + i % 4, row * 4 + i / 4) = 0;
    };
    for (size_t line = 0; line < height; line++) {
        auto left = lines[line];
        for (size_t column = 0; !left.empty(); column++) {
            const bool blank = left.starts_with(' ');
            // A block character takes three octets in UTF-8 and a space one. Escape sequences
            // would be taken for characters, so the text must come without them.
            const auto character = left.substr(0, blank ? 1 : 3);
            if (character == "█" || character == "▀") darken(column, line * 2);
            if (character == "█" || character == "▄") darken(column, line * 2 + 1);
            left.remove_prefix(character.size());
        }
    }
    return screen;
}

TEST(Qr, IsReadFromTheTerminal) {
    const auto code = Encode("MT:Y.K90AFN00KA0648G00", Level::M);
    ASSERT_TRUE(code);
    const kit::TemporaryFolder folder;
    write(folder, "terminal.png", screenOf(code->Text(4, false)));
    EXPECT_EQ(readPictures(folder), std::vector<std::string>{"MT:Y.K90AFN00KA0648G00"});

    const auto coloured = code->Text(4, true);
    EXPECT_TRUE(coloured.starts_with("\x1b[30;107m   "));
    EXPECT_TRUE(coloured.ends_with("   \x1b[0m\n"));
}

TEST(Qr, HasAMarginOfWholeModules) {
    const auto code = Encode("", Level::M);
    ASSERT_TRUE(code);
    // The empty text gives 21 modules, and 21 + 2 * 4 = 29 times 10 pixels is 290. Pixel 39 is the
    // last of the margin and 40 the first of the finder's dark corner.
    const auto image = code->Image(10, 4);
    EXPECT_EQ(image.Width, 290);
    EXPECT_EQ(image.Height, 290);
    EXPECT_EQ(image.At(39, 39), 255);
    EXPECT_EQ(image.At(40, 40), 0);
}

}  // namespace
}  // namespace tarnwel::qr
