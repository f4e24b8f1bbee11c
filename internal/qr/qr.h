#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/picture/grey.h"

// QR codes (ISO/IEC 18004) for short texts: versions 1 to 10, one segment of letters and digits or
// of octets.
namespace tarnwel::qr {

// The part of a symbol that may be unreadable: about 7, 15, 25 and 30 %.
enum class Level : uint8_t { L, M, Q, H };

inline constexpr ErrorKind ErrLevel{"qr: bad level"};
inline constexpr ErrorKind ErrTooLong{"qr: text too long"};

struct Code {
    int Version = 1;
    qr::Level Level = Level::L;
    int Mask = 0;
    int Size = 21;           // modules on a side
    std::vector<bool> Dark;  // row by row

    bool IsDark(int row, int column) const;  // false outside the symbol

    // Text for a terminal: each line shows two rows of modules, with `quiet` light modules around
    // the symbol. `ansi` makes it black on white in any colour scheme.
    std::string Text(int quiet, bool ansi) const;
    // A module has `scale` by `scale` pixels.
    picture::Grey Image(int scale, int quiet) const;
};

// The smallest symbol that holds the text at this level. If a higher level fits into the same size,
// it uses that.
Result<Code> Encode(std::string_view text, Level level);

}  // namespace tarnwel::qr
