#include <cmath>
#include <cstdlib>

#include "homekit/adaptive/schedule.h"

using namespace tarnwel;

namespace {

// A valid message in which some octets are replaced: hardly any other passes the first checks.
Bytes damaged(ByteView changes) {
    adaptive::Schedule schedule;
    schedule.Start = Bytes(8);
    schedule.Curve = {{400, 1, {}, std::chrono::hours(1)}, {200, 0, std::chrono::hours(1), {}}};
    Bytes message = schedule.Update();
    for (; changes.size() >= 2; changes = changes.subspan(2)) {
        message[changes[0] % message.size()] = changes[1];
    }
    return message;
}

}  // namespace

// Home writes such a message to move a light. The controller must cope with any.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const bool whole = size > 0 && octets[0] == 0;
    const auto control =
        adaptive::ParseControl(whole ? Bytes(octets + 1, octets + size) : damaged({octets, size}));
    if (!control || !control->Next) return 0;
    const auto& schedule = *control->Next;
    for (const Duration offset : {Duration::min(), Duration(), Duration(std::chrono::hours(1)),
                                  schedule.Curve[0].Transition, Duration::max()}) {
        const auto mireds = schedule.At(offset, 100);
        if (mireds && !std::isfinite(*mireds)) std::abort();
        static_cast<void>(schedule.Status(offset));
    }
    static_cast<void>(schedule.ReadAnswer());
    static_cast<void>(schedule.UpdateAnswer());
    // In the form that is kept over a restart.
    const auto again = adaptive::ParseControl(schedule.Update());
    if (!again || !again->Next || again->Next->Update() != schedule.Update()) std::abort();
    return 0;
}
