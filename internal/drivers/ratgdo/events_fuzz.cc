/*
 * Feeds arbitrary bytes to ReadEvents as an event stream and runs the interpreting methods on the
 * reports, to find input that crashes them.
 */
#include "internal/drivers/ratgdo/client.h"
#include "tests/kit/clock.h"
#include "tests/kit/stream.h"

namespace tarnwel {

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    kit::FakeClock clock;
    const auto read = [](const ratgdo::EntityState& report) {
        report.Kind();
        report.Address().Path();
        report.Door();
    };
    ratgdo::ReadEvents(Context::Root(clock), *kit::MemoryStream::Of({data, size}), read);
    return 0;
}

}  // namespace tarnwel
