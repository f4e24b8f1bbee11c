#include "internal/qr/qr.h"

#include "internal/qr/codewords.h"
#include "internal/qr/symbol.h"

namespace tarnwel::qr {

namespace {

constexpr int lastVersion = 10;

Code draw(std::string_view text, int version, Level level) {
    symbol symbol(version);
    symbol.Place(codewords(text, version, level));
    int best = 0;
    int lowest = 0;
    for (int mask = 0; mask < 8; mask++) {
        symbol.FlipMask(mask);
        symbol.WriteFormat(level, mask);
        const int penalty = symbol.Penalty();
        symbol.FlipMask(mask);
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
    if (level > Level::H) return ErrLevel;
    int version = 1;
    while (!fits(text, version, level)) {
        if (++version > lastVersion) return ErrTooLong;
    }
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
            const int row = static_cast<int>(y) / scale - quiet;
            const int column = static_cast<int>(x) / scale - quiet;
            if (IsDark(row, column)) image.At(x, y) = 0;
        }
    }
    return image;
}

}  // namespace tarnwel::qr
