#include "internal/helper/core.h"

#include <utility>

namespace tarnwel::helper {

change::change(core& shared) NO_THREAD_SAFETY_ANALYSIS : shared(shared) { shared.mutex.Lock(); }

change::~change() NO_THREAD_SAFETY_ANALYSIS {
    if (save && shared.config.OnSave) shared.config.OnSave(shared.state);
    shared.mutex.Unlock();
    shared.changed.NotifyAll();
    if (save && first && shared.config.Flush) shared.config.Flush();
    for (const auto& work : after) work();
}

void change::Then(std::function<void()> work) { after.push_back(std::move(work)); }

void change::Log(std::string line) {
    Then([&shared = shared, line = std::move(line)] { shared.Log(line); });
}

}  // namespace tarnwel::helper
