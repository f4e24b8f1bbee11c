/*
 * Turns a text into a finished symbol and renders it as terminal text or pixels. Encode settles
 * the version and level with fits, then draw places the codewords and keeps the mask with the
 * lowest penalty. During drawing, two grids of equal length hold the colour of each module and
 * whether it is reserved. The constructor must mark the reserved ones before Place and FlipMask
 * run, as both skip them. Both renderings read the finished colours through IsDark.
 */
#include "internal/qr/qr.h"

#include <algorithm>
#include <cstdlib>

#include "internal/qr/codewords.h"

namespace tarnwel::qr {
namespace {

// Centres of the alignment patterns, for both rows and columns.
constexpr int centres[][3] = {{0, 0, 0},  {6, 18, 0},  {6, 22, 0},  {6, 26, 0},  {6, 30, 0},
                              {6, 34, 0}, {6, 22, 38}, {6, 24, 42}, {6, 26, 46}, {6, 28, 50}};

// The value, followed by the remainder of its division in GF(2), which has `bits` bits.
int withRemainder(int value, int divisor, int bits) {
    // Long division, one bit a step: a 1 at the top is shifted out and cancelled by the divisor,
    // whose highest bit is 1 << bits. The value may have at most `bits` bits. For version 7 with
    // 0x1F25, nine shifts give 0xE00, the tenth gives 0x1C00 ^ 0x1F25 = 0x325, two more give
    // 0xC94, and the result is 0x7C94.
    int remainder = value;
    for (int i = 0; i < bits; i++) remainder = remainder << 1 ^ (remainder >> (bits - 1)) * divisor;
    return value << bits | remainder;
}

bool isMasked(int mask, int i, int j) {
    switch (mask) {
        case 0: return (i + j) % 2 == 0;
        case 1: return i % 2 == 0;
        case 2: return j % 3 == 0;
        case 3: return (i + j) % 3 == 0;
        case 4: return (i / 2 + j / 3) % 2 == 0;
        case 5: return i * j % 2 + i * j % 3 == 0;
        case 6: return (i * j % 2 + i * j % 3) % 2 == 0;
        default: return ((i + j) % 2 + i * j % 3) % 2 == 0;
    }
}

int distance(int rows, int columns) { return std::max(std::abs(rows), std::abs(columns)); }

// A symbol during drawing.
class symbol {
public:
    // Draws everything that doesn't depend on the text.
    explicit symbol(int version)
        : version(version),
          size(4 * version + 17),
          dark(static_cast<size_t>(size * size)),
          function(dark.size()) {
        // The timing patterns run from edge to edge, so the finders must come later to overwrite
        // their ends.
        for (int i = 0; i < size; i++) {
            setFunction(6, i, i % 2 == 0);
            setFunction(i, 6, i % 2 == 0);
        }
        drawFinder(3, 3);
        drawFinder(3, size - 4);
        drawFinder(size - 4, 3);
        drawAlignments();
        if (version >= 7) drawVersion();
        WriteFormat(Level::L, 0);  // reserves its modules
    }

    // Fills pairs of columns from the right edge, alternately up and down, the right module first.
    // Skips the column of the timing pattern.
    void Place(ByteView codewords) {
        size_t next = 0;
        bool upwards = true;
        for (int right = size - 1; right > 0; right -= 2, upwards = !upwards) {
            if (right == 6) right--;
            for (int i = 0; i < size; i++) {
                const int row = upwards ? size - 1 - i : i;
                for (const int column : {right, right - 1}) {
                    // After the last codeword the remaining modules stay light, but FlipMask still
                    // treats them as data. Version 2 has 359 modules for 44 codewords, so 7 are
                    // left.
                    if (function[at(row, column)] || next == 8 * codewords.size()) continue;
                    dark[at(row, column)] = (codewords[next / 8] >> (7 - next % 8) & 1) != 0;
                    next++;
                }
            }
        }
    }

    // A second call undoes it.
    void FlipMask(int mask) {
        for (int i = 0; i < size; i++) {
            for (int j = 0; j < size; j++) {
                if (!function[at(i, j)] && isMasked(mask, i, j)) dark[at(i, j)].flip();
            }
        }
    }

    void WriteFormat(Level level, int mask) {
        constexpr int indicators[] = {0b01, 0b00, 0b11, 0b10};
        // Level M with mask 5 gives the data 5, the remainder 0xDC and so 0x14DC, which becomes
        // 0x40CE. The final XOR keeps M with mask 0, whose bits are all 0, from being all light.
        const int data = indicators[static_cast<size_t>(level)] << 3 | mask;
        const int bits = withRemainder(data, 0x537, 10) ^ 0x5412;
        for (int i = 0; i < 15; i++) {
            const bool bit = (bits >> i & 1) != 0;
            // Around the finder at the top left, past the timing patterns.
            if (i < 8) {
                setFunction(i < 6 ? i : i + 1, 8, bit);
                setFunction(8, size - 1 - i, bit);
            } else {
                setFunction(8, i == 8 ? 7 : 14 - i, bit);
                setFunction(size - 15 + i, 8, bit);
            }
        }
        setFunction(size - 8, 8, true);
    }

    // Lower is easier to read.
    int Penalty() const {
        int penalty = penaltyOfSquares();
        std::vector<bool> row(static_cast<size_t>(size));
        std::vector<bool> column(row.size());
        for (int i = 0; i < size; i++) {
            for (int j = 0; j < size; j++) {
                row[static_cast<size_t>(j)] = dark[at(i, j)];
                column[static_cast<size_t>(j)] = dark[at(j, i)];
            }
            penalty += penaltyOfLine(row) + penaltyOfLine(column);
        }
        const int total = size * size;
        const auto count = static_cast<int>(std::count(dark.begin(), dark.end(), true));
        // The division drops the fraction, so each full 5 % away from an even split costs 10. With
        // 250 dark modules of 441, 10 * 59 / 441 is 1, which adds 10; with 240 it is 0.
        return penalty + 10 * (10 * std::abs(2 * count - total) / total);
    }

    int Size() const { return size; }
    const std::vector<bool>& Dark() const { return dark; }

private:
    size_t at(int row, int column) const { return static_cast<size_t>(row * size + column); }

    void setFunction(int row, int column, bool isDark) {
        dark[at(row, column)] = isDark;
        function[at(row, column)] = true;
    }

    void drawFinder(int row, int column) {
        // Ring 4 is the light border. It lies partly outside the symbol, so the ranges are
        // clipped: for a centre at row 3 it would begin at row -1.
        for (int i = std::max(0, row - 4); i <= std::min(size - 1, row + 4); i++) {
            for (int j = std::max(0, column - 4); j <= std::min(size - 1, column + 4); j++) {
                const int ring = distance(i - row, j - column);
                setFunction(i, j, ring != 2 && ring != 4);
            }
        }
    }

    void drawAlignment(int row, int column) {
        for (int i = -2; i <= 2; i++) {
            for (int j = -2; j <= 2; j++) setFunction(row + i, column + j, distance(i, j) != 1);
        }
    }

    void drawAlignments() {
        const int last = size - 7;
        for (const int row : centres[version - 1]) {
            for (const int column : centres[version - 1]) {
                // Zeros fill up the shorter lists. Version 2 has the centres 6 and 18, and three
                // of the four pairs fall on finders, so only the one at 18, 18 is drawn.
                const bool onFinder = (row == 6 && column == 6) || (row == 6 && column == last) ||
                                      (row == last && column == 6);
                if (row != 0 && column != 0 && !onFinder) drawAlignment(row, column);
            }
        }
    }

    void drawVersion() {
        const int bits = withRemainder(version, 0x1F25, 12);
        for (int i = 0; i < 18; i++) {
            const bool bit = (bits >> i & 1) != 0;
            setFunction(i / 3, size - 11 + i % 3, bit);
            setFunction(size - 11 + i % 3, i / 3, bit);
        }
    }

    // Counts runs of five or more, and patterns like a finder with light modules on one side.
    int penaltyOfLine(const std::vector<bool>& line) const {
        int penalty = 0;
        int run = 0;
        for (size_t i = 0; i < line.size(); i++) {
            run = i > 0 && line[i] == line[i - 1] ? run + 1 : 1;
            if (run >= 5) penalty += run == 5 ? 3 : 1;
        }

        constexpr int finder[] = {1, 0, 1, 1, 1, 0, 1};
        // The range is cut at the ends of the line, so what lies outside counts as light. A
        // pattern that starts at 0 has an empty range before it and gets the penalty.
        const auto isLight = [&](int from, int to) {
            return std::find(line.begin() + std::max(from, 0), line.begin() + std::min(to, size),
                             true) == line.begin() + std::min(to, size);
        };
        for (int i = 0; i + 7 <= size; i++) {
            if (!std::equal(std::begin(finder), std::end(finder), line.begin() + i)) continue;
            if (isLight(i - 4, i) || isLight(i + 7, i + 11)) penalty += 40;
        }
        return penalty;
    }

    int penaltyOfSquares() const {
        int penalty = 0;
        for (int i = 0; i + 1 < size; i++) {
            for (int j = 0; j + 1 < size; j++) {
                const bool colour = dark[at(i, j)];
                const bool same = colour == dark[at(i, j + 1)] && colour == dark[at(i + 1, j)] &&
                                  colour == dark[at(i + 1, j + 1)];
                if (same) penalty += 3;
            }
        }
        return penalty;
    }

    const int version;
    const int size;
    std::vector<bool> dark;
    std::vector<bool> function;  // modules that hold no data and are never masked
};

// centres has one row for each version up to this one, so both must grow together.
constexpr int lastVersion = 10;

Code draw(std::string_view text, int version, Level level) {
    symbol symbol(version);
    symbol.Place(codewords(text, version, level));
    int best = 0;
    int lowest = 0;
    for (int mask = 0; mask < 8; mask++) {
        symbol.FlipMask(mask);
        // Penalty reads the whole symbol, so the format for the mask under test must be in place
        // first.
        symbol.WriteFormat(level, mask);
        const int penalty = symbol.Penalty();
        symbol.FlipMask(mask);
        // Of equal penalties the first mask wins. Mask 0 is taken without comparison, as lowest
        // has no real value yet.
        if (mask == 0 || penalty < lowest) {
            best = mask;
            lowest = penalty;
        }
    }
    symbol.FlipMask(best);
    symbol.WriteFormat(level, best);
    return {version, level, best, symbol.Size(), symbol.Dark()};
}

}  // namespace

Result<Code> Encode(std::string_view text, Level level) {
    // A cast can produce a level beyond H, which would reach past the end of indicators in
    // WriteFormat.
    if (level > Level::H) return ErrLevel;
    int version = 1;
    while (!fits(text, version, level)) {
        if (++version > lastVersion) return ErrTooLong;
    }
    // The version stays fixed here. Seven letters "a" at level M fit into version 1 even at H,
    // while eight stop at Q.
    while (level != Level::H) {
        const auto higher = static_cast<Level>(static_cast<int>(level) + 1);
        if (!fits(text, version, higher)) break;
        level = higher;
    }
    return draw(text, version, level);
}

bool Code::IsDark(int row, int column) const {
    return row >= 0 && column >= 0 && row < Size && column < Size &&
           Dark[static_cast<size_t>(row * Size + column)];
}

std::string Code::Text(int quiet, bool ansi) const {
    std::string text;
    // Size + 2 * quiet is odd, so the last line pairs a row with one beyond the margin, which
    // IsDark reports as light.
    for (int row = -quiet; row < Size + quiet; row += 2) {
        if (ansi) text += "\x1b[30;107m";
        for (int column = -quiet; column < Size + quiet; column++) {
            const bool upper = IsDark(row, column);
            const bool lower = IsDark(row + 1, column);
            text += upper && lower ? "█" : upper ? "▀" : lower ? "▄" : " ";
        }
        if (ansi) text += "\x1b[0m";
        text += '\n';
    }
    return text;
}

picture::Grey Code::Image(int scale, int quiet) const {
    const auto side = static_cast<size_t>(scale * (Size + 2 * quiet));
    picture::Grey image(side, side);
    for (size_t y = 0; y < side; y++) {
        for (size_t x = 0; x < side; x++) {
            // The margin is subtracted after the division, which would otherwise round negative
            // values towards zero. With scale 10 and quiet 4, pixel 39 gives -1 and pixel 40 gives
            // 0.
            const int row = static_cast<int>(y) / scale - quiet;
            const int column = static_cast<int>(x) / scale - quiet;
            if (IsDark(row, column)) image.At(x, y) = 0;
        }
    }
    return image;
}

}  // namespace tarnwel::qr
