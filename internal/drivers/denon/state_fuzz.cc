/*
 * Feeds arbitrary octets to the denon parsers as one text and aborts, which the fuzzer records as
 * a crash, if a parsed volume leaves 0..100 or a MAC holds a control character.
 */
#include <cstdlib>

#include "base/text.h"
#include "internal/drivers/denon/client.h"

using namespace tarnwel;

// A status line or a document.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const auto text = AsText({octets, size});
    denon::Dialect dialect;
    dialect.Learn(text);
    // A failed parse becomes an empty State, whose unset Volume passes the check.
    for (const auto& state : {denon::ParseStatus(text).value_or(denon::State()),
                              denon::ParseAnswers(text).value_or(denon::State()),
                              denon::ParseLine(text, dialect).value_or(denon::State())}) {
        if (state.Volume && (*state.Volume < 0 || *state.Volume > 100)) std::abort();
    }

    const auto info = denon::ParseDeviceInfo(text);
    if (info && HasControl(info->MAC)) std::abort();
    return 0;
}
