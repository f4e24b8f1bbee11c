#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/picture/grey.h"

// QR codes (ISO/IEC 18004) for short texts: versions 1 to 10, one segment of letters and digits or
// of octets.
namespace tarnwel::qr {

// How much of a symbol may be unreadable: about 7, 15, 25 and 30 %.
enum class Level : uint8_t { L, M, Q, H };

inline constexpr ErrorKind ErrLevel{"qr: bad level"};
inline constexpr ErrorKind ErrTooLong{"qr: text too long"};

struct Code {
    int Version = 1;
    qr::Level Level = Level::L;
    int Mask = 0;
    int Size = 21;           // modules on a side
    std::vector<bool> Dark;  // row by row

    bool IsDark(int row, int column) const;  // outside it is light

    // For a terminal: two rows of modules in each line, with `quiet` light modules around. `ansi`
    // makes it black on white whatever the terminal's colours.
    std::string Text(int quiet, bool ansi) const;
    // `scale` pixels for a module.
    picture::Grey Image(int scale, int quiet) const;
};

// The smallest symbol that holds the text at that level, at the highest level that fits into it.
Result<Code> Encode(std::string_view text, Level level);

}  // namespace tarnwel::qr
