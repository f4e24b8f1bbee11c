#include "base/clock.h"
#include "platform/zone/rules.h"

using namespace tarnwel;

// Every accepted zone file or rule must give an answer for all times.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto history = zone::history::Parse({data, size});
    const auto rule = zone::rule::Parse(AsText({data, size}));
    for (const auto time :
         {WallTime::min(), WallTime{}, FromUnix(1'800'000'000), WallTime::max()}) {
        if (history) static_cast<void>(std::string(history->at(UnixSeconds(time)).abbreviation));
        if (rule) rule->at(UnixSeconds(time));
    }
    return 0;
}
