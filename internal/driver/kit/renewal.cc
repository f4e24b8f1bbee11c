/*
 * Builds a context that outlasts its caller by three seconds, but the client's life by just one.
 */
#include "internal/driver/kit/renewal.h"

namespace tarnwel::driver {
namespace {

constexpr Duration graceAfterCaller = std::chrono::seconds(3);
constexpr Duration graceAfterLife = std::chrono::seconds(1);

}  // namespace

Grace::Grace(const Context& caller, const Context& life)
    : afterLife(caller.Detached()),
      lifeEnded(life, [this, life] { afterLife.SetLimit(graceAfterLife, life.Cause()); }),
      callerLeft(caller,
                 [this, caller] { afterCaller.SetLimit(graceAfterCaller, caller.Cause()); }) {
    // A limit would still leave seconds to run, so a Grace made too late is cancelled at once.
    if (life.Ended()) afterCaller.Cancel(life.Cause());
    if (caller.Ended()) afterCaller.Cancel(caller.Cause());
}

}  // namespace tarnwel::driver
