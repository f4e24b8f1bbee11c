#pragma once

#include <functional>
#include <map>
#include <string>

#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel::driver {

// What the disk has refused and must not be lost, such as a refresh token that has voided the saved
// one. Drivers find it in their Home's Shared; the running bridge has it saved when the disk works
// again. Any thread may call it.
class Unsaved {
public:
    // It is tried again while it fails with accounts::ErrUnsaved. It must not hold the Shared.
    using Save = std::function<Result<void>()>;

    void Put(const std::string& key, Save save);  // in place of an earlier one with this key
    void Run(const Context& context);             // tries twice a minute, while there is something
    void Flush();                                 // tries now

private:
    Mutex mutex;
    Condition added;
    std::map<std::string, Save> byKey GUARDED_BY(mutex);
};

}  // namespace tarnwel::driver
