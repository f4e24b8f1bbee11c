#include "internal/helper/forecast.h"
#include "internal/helper/source.h"

// Controllers send value sources, and the weather service sends forecasts.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace tarnwel;
    const auto text = AsText({data, size});
    (void)helper::parseSources(text);
    // The time of the example forecast.
    const Moment now{.Wall = FromUnix(1768078800)};
    (void)helper::readForecast(text, {.RainHours = 3}, now, zone::Zone());
    return 0;
}
