#include "internal/home/state.h"

using namespace tarnwel;

// The input is a home and, after a line end, changes to it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto text = AsText({data, size});
    const auto end = std::min(text.find('\n'), text.size());
    const auto home = home::Decode(text.substr(0, end));
    const auto changes = home::DecodeChanges(text.substr(end));
    const WallTime now = FromUnix(1'700'000'000);
    home::State state;
    if (home) state.Put(*home, "app", "App", {now, {}});
    if (changes) (void)state.Apply(*changes, "app", {now, {}});
    if (auto saved = state.Save(now)) home::State().Restore(*saved, now);
    return 0;
}
