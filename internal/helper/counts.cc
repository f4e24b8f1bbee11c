#include "internal/helper/counts.h"

#include "base/text.h"

namespace tarnwel::helper {

Result<void> Counts::CheckMore() const {
    const struct {
        const char* Option;
        int Count;
        int Most;
    } counts[] = {
        {"-numbers", Numbers, 49},   {"-modes", Modes, 9},      {"-counters", Counters, 24},
        {"-started", Started, 1},    {"-hooks", Hooks, 49},     {"-weather", Weather, 1},
        {"-compares", Compares, 49}, {"-sensors", Sensors, 49},
    };
    for (const auto& count : counts) {
        if (count.Count < 0 || count.Count > count.Most) {
            return Error(Format("{} is 0 to {}", count.Option, count.Most));
        }
    }
    return {};
}

}  // namespace tarnwel::helper
