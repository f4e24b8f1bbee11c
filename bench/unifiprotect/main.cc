#include <cstdio>
#include <fstream>
#include <span>

#include "base/text.h"
#include "bench/measure.h"
#include "internal/drivers/unifiprotect/client.h"
#include "platform/process/self.h"

using namespace tarnwel;

// protect-poller ADDRESS USERNAME PASSWORD: polls a console 30 times. Prints as JSON the cost of
// the cheapest poll and the growth of memory.
int main(int count, char** given) {
    const std::span words(given, static_cast<size_t>(count));
    if (words.size() != 4) return 2;
    process::ConfigureHeap();
    SystemClock clock;
    const auto context = Context::Root(clock);
    const driver::World world{.File = {"unused", clock}, .NewClient = http::NewClient};
    unifiprotect::Client client(world, unifiprotect::Access{words[1], words[2], words[3]});
    const auto poll = [&] { return client.Bootstrap(context).value().Cameras.size(); };

    const auto cameras = poll();
    std::ofstream("/proc/self/clear_refs") << "5";  // resets the peak
    const auto atRest = bench::Memory("VmRSS");
    const double microseconds = bench::CostOf(3, poll);
    std::puts(Format(R"({{"cameras":{},"milliseconds":{},"peak":{}}})", cameras,
                     microseconds / 1000, bench::Memory("VmHWM") - atRest)
                  .c_str());
}
