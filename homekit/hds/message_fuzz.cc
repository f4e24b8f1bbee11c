#include <cstdlib>

#include "homekit/hds/conn.h"
#include "tests/kit/clock.h"
#include "tests/kit/stream.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    using namespace tarnwel;
    const ByteView input(octets, size);
    (void)hds::decode(input);

    // Anybody can send a first frame. Without the key it must not open.
    kit::FakeClock clock;
    const auto frame = hds::readFrame(Context::Root(clock), *kit::MemoryStream::Of(input));
    if (frame && frame->open({}, 0)) std::abort();

    // A value that was read and can be written must read back as the same. Only for short inputs,
    // since back-references are written out in full.
    const auto value = hds::Unmarshal(input);
    if (!value || size > 4096) return 0;
    const auto written = hds::Marshal(*value);
    if (!written) return 0;
    const auto again = hds::Unmarshal(*written);
    if (!again) {
        // Only zero-ended texts are read unchecked.
        if (again.error().Text() != "hds: text isn't UTF-8") std::abort();
    } else if (*hds::Marshal(*again) != *written) {
        std::abort();
    }
    return 0;
}
