/*
 * Asks at once and then about every millisecond, measured on the steady clock, so that a change of
 * the wall clock can't shorten or stretch the wait.
 */
#include "tests/kit/eventually.h"

#include <thread>

namespace tarnwel::kit {

bool Eventually(const std::function<bool()>& holds) {
    const auto end = std::chrono::steady_clock::now() + Patience;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

}  // namespace tarnwel::kit
