/*
 * Gives the fuzzer's octets to the text functions and checks what must hold for any input. A
 * broken rule aborts, which the fuzzer reports as a crash.
 */
#include <cstdlib>

#include "base/base64.h"
#include "base/text.h"
#include "base/time_text.h"

namespace {

void stopUnless(bool good) {
    if (!good) std::abort();
}

}  // namespace

// What was parsed, written and parsed again must be the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    using namespace tarnwel;
    const auto text = AsText({octets, size});
    stopUnless(IsUtf8(ToUtf8(text)));
    stopUnless(IsUtf8(Quote(text)));
    // Lower case neither repairs nor breaks the encoding.
    stopUnless(IsUtf8(LowerCaseUtf8(text)) == IsUtf8(text));

    // ParseHex takes both cases but Hex writes small letters, hence LowerCase.
    if (const auto read = ParseHex(text)) stopUnless(Hex(*read) == LowerCase(text));
    (void)DecodeBase64(text);
    (void)DecodeBase64Url(text);
    stopUnless(DecodeBase64(EncodeBase64({octets, size})) == Bytes(octets, octets + size));

    if (const auto length = ParseDuration(text)) {
        stopUnless(ParseDuration(DurationText(*length)) == length);
    }
    if (const auto time = ParseTime(text)) stopUnless(ParseTime(TimeText(*time)) == time);
    if (const auto number = ParseReal(text)) {
        // Can be compared with ==, since ParseReal gives no NaN, which would differ from itself.
        stopUnless(ParseReal(ShortestNumber(*number)) == number);
    }
    return 0;
}
