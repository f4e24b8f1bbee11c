#pragma once

#include <optional>
#include <string>
#include <vector>

#include "internal/driver/driver.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/unifiprotect/account.h"

namespace tarnwel::unifiprotect {

// A camera as a motion sensor and, if it is a doorbell, a button.
class HomeCamera {
public:
    explicit HomeCamera(Device device);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);
    void Follow(const Bootstrap& bootstrap);
    void Forget() { last.reset(); }         // events before the next poll are ignored
    void Missed() { accessory->Missed(); }  // the console didn't answer

private:
    Device device;
    hap::CharacteristicPtr motion;
    hap::CharacteristicPtr active;
    hap::ServicePtr bell;
    hap::AccessoryPtr accessory;
    std::optional<Camera> last;  // from the latest poll that had it
};

// The cameras of one console, and the loop that polls them. Only that loop calls them.
class Console {
public:
    Console(const driver::World& world, const Account& account);

    Result<std::vector<hap::AccessoryPtr>> Build(hap::IDSource& ids);
    void Run(const Context& context, const driver::Report& report);  // until the context ends

private:
    Result<void> poll(const Context& context);

    Client client;
    std::vector<HomeCamera> cameras;
    MonoTime heard;
};

}  // namespace tarnwel::unifiprotect
