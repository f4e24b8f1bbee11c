#include "internal/qr/qr.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/text.h"
#include "internal/qr/codewords.h"
#include "tests/kit/folder.h"

namespace tarnwel::qr {
namespace {

constexpr Level levels[] = {Level::L, Level::M, Level::Q, Level::H};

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

TEST(Qr, TakesTheSmallestSymbolAndItsHighestLevel) {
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
}

// What zbarimg reads in the folder's pictures, in the order of their names.
std::vector<std::string> readPictures(const kit::TemporaryFolder& folder) {
    const auto command =
        "cd " + folder.Path() +
        " && LC_ALL=C zbarimg -q --raw --nodbus -Sdisable -Sqrcode.enable *.png > read";
    EXPECT_EQ(std::system(command.c_str()), 0);
    const auto text = folder.Read("read");
    const auto lines = Split(Trim(text), '\n');
    return {lines.begin(), lines.end()};
}

void write(const kit::TemporaryFolder& folder, const std::string& name,
           const picture::Grey& image) {
    folder.Write(name, AsText(picture::EncodePng(image)));
}

// The longest text of each version at each level, in both modes.
TEST(Qr, IsReadByAnotherProgramInEverySize) {
    const kit::TemporaryFolder folder;
    std::vector<std::string> want;
    for (const std::string_view piece : {"The quick brown fox; ", "MT:0123456789 ABCXYZ$%*+-./"}) {
        for (const Level level : levels) {
            size_t length = 1;
            for (int version = 1; version <= 10; version++) {
                while (fits(repeated(piece, length + 1), version, level)) length++;
                const auto text = repeated(piece, length);
                const auto code = Encode(text, level);
                ASSERT_TRUE(code && code->Version == version && code->Level == level) << length;
                write(folder, Format("{}.png", 100 + want.size()), code->Image(3, 4));
                want.push_back(text);
            }
        }
    }
    EXPECT_EQ(want.size(), 80);
    EXPECT_EQ(readPictures(folder), want);
}

// The picture that a terminal shows, one pixel for half a character.
picture::Grey screenOf(const std::string& text) {
    const auto lines = Split(text, '\n');
    const size_t height = lines.size() - 1;
    picture::Grey screen(height * 2 * 4, height * 2 * 4);
    const auto darken = [&](size_t column, size_t row) {
        for (size_t i = 0; i < 16; i++) screen.At(column * 4 + i % 4, row * 4 + i / 4) = 0;
    };
    for (size_t line = 0; line < height; line++) {
        auto left = lines[line];
        for (size_t column = 0; !left.empty(); column++) {
            const bool blank = left.starts_with(' ');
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
    const auto image = code->Image(10, 4);
    EXPECT_EQ(image.Width, 290);
    EXPECT_EQ(image.Height, 290);
    EXPECT_EQ(image.At(39, 39), 255);
    EXPECT_EQ(image.At(40, 40), 0);
}

}  // namespace
}  // namespace tarnwel::qr
