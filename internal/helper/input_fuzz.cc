#include "internal/helper/forecast.h"
#include "internal/helper/source.h"

// Value sources come from controllers, forecasts from a service elsewhere.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace tarnwel;
    const auto text = AsText({data, size});
    (void)helper::parseSources(text);
    // The example forecast is of this time.
    const Moment now{.Wall = FromUnix(1768078800)};
    (void)helper::readForecast(text, {.RainHours = 3}, now, zone::Zone());
    return 0;
}
