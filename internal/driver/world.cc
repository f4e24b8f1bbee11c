#include "internal/driver/world.h"

#include <unordered_map>

#include "base/mutex.h"

namespace tarnwel::driver {

struct Shared::objects {
    tarnwel::Mutex Mutex;
    // Not ordered: on 32-bit ARM, libstdc++ misorders the types of anonymous namespaces.
    std::unordered_map<std::type_index, std::shared_ptr<void>> ByType GUARDED_BY(Mutex);
};

Shared::Shared() : kept(std::make_shared<objects>()) {}

std::shared_ptr<void> Shared::keepFirst(std::type_index type, std::shared_ptr<void> fresh) const {
    const MutexLock lock(kept->Mutex);
    auto& object = kept->ByType[type];
    if (!object) object = std::move(fresh);
    return object;
}

}  // namespace tarnwel::driver
