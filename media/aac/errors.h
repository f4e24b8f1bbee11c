/*
 * Names four ways in which decoding ADTS frames can fail, each with the text it reports.
 */
#pragma once

#include "base/error.h"

namespace tarnwel::aac {

inline constexpr ErrorKind ErrNoSync{"aac: no ADTS sync word"};
inline constexpr ErrorKind ErrCutShort{"aac: ADTS frame cut short"};
inline constexpr ErrorKind ErrUnsupported{"aac: not mono AAC-LC"};
inline constexpr ErrorKind ErrMalformed{"aac: malformed frame"};

}  // namespace tarnwel::aac
