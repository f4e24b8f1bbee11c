#include "internal/driver/unsaved.h"

#include <utility>

#include "base/wait.h"
#include "internal/accounts/accounts.h"

namespace tarnwel::driver {
namespace {

constexpr auto retryPeriod = std::chrono::seconds(30);

}  // namespace

void Unsaved::Put(const std::string& key, Save save) {
    const MutexLock lock(mutex);
    byKey[key] = std::move(save);
    added.NotifyAll();
}

void Unsaved::Run(const Context& context) {
    for (;;) {
        MutexLock lock(mutex);
        if (!added.Wait(context, mutex, [&]() REQUIRES(mutex) { return !byKey.empty(); })) return;
        lock.Unlock();
        if (!Sleep(context, retryPeriod)) return;
        Flush();
    }
}

void Unsaved::Flush() {
    MutexLock lock(mutex);
    auto due = std::exchange(byKey, {});
    lock.Unlock();

    std::erase_if(due, [](const auto& entry) {
        const auto saved = entry.second();
        return saved || !Is(saved.error(), accounts::ErrUnsaved);
    });
    const MutexLock again(mutex);
    byKey.merge(due);  // what was put meanwhile is newer, and stays
}

}  // namespace tarnwel::driver
