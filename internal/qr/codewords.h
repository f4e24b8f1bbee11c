#pragma once

#include <string_view>

#include "base/bytes.h"
#include "internal/qr/qr.h"

namespace tarnwel::qr {

// Whether the text fits into a symbol of this version at this level.
bool fits(std::string_view text, int version, Level level);

// The text's data and error correction, interleaved as in the symbol.
Bytes codewords(std::string_view text, int version, Level level);

}  // namespace tarnwel::qr
