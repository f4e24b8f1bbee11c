#include <cstdlib>

#include "base/base64.h"
#include "base/text.h"
#include "base/time_text.h"

namespace {

void stopUnless(bool good) {
    if (!good) std::abort();
}

}  // namespace

// What was read once, written and read again, must be the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    using namespace tarnwel;
    const auto text = AsText({octets, size});
    stopUnless(IsUtf8(ToUtf8(text)));
    stopUnless(IsUtf8(Quote(text)));
    stopUnless(IsUtf8(LowerCaseUtf8(text)) == IsUtf8(text));

    Bytes read;
    if (ParseHex(text, read)) stopUnless(Hex(read) == LowerCase(text));
    (void)DecodeBase64(text, read);
    (void)DecodeBase64Url(text, read);
    stopUnless(DecodeBase64(EncodeBase64({octets, size}), read) && AsText(read) == text);

    Duration length{};
    Duration again{};
    if (ParseDuration(text, length)) {
        stopUnless(ParseDuration(DurationText(length), again) && again == length);
    }
    WallTime time;
    WallTime back;
    if (ParseTime(text, time)) stopUnless(ParseTime(TimeText(time), back) && back == time);

    double number = 0;
    double same = 0;
    if (ParseReal(text, number)) {
        stopUnless(ParseReal(ShortestNumber(number), same) && same == number);
    }
    return 0;
}
