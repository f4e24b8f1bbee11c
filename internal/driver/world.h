#pragma once

#include <functional>
#include <memory>
#include <string>
#include <typeindex>

#include "base/log.h"
#include "internal/accounts/accounts.h"

namespace tarnwel::http {
class Client;
struct ClientOptions;
}  // namespace tarnwel::http

namespace tarnwel::driver {

// Objects that a driver's start and its pages share, such as signed-in clients: one of each type,
// created on first use. Each guards its own state. Copies hold the same objects.
class Shared {
public:
    Shared();

    template <class T>
    std::shared_ptr<T> Of() const {
        return std::static_pointer_cast<T>(keepFirst(typeid(T), std::make_shared<T>()));
    }

private:
    struct objects;
    std::shared_ptr<void> keepFirst(std::type_index type, std::shared_ptr<void> fresh) const;

    std::shared_ptr<objects> kept;
};

// A driver's access to files, network and log; tests pass their own. It is cheap to copy, so a
// card's functions keep a copy. Any thread may use it.
struct World {
    std::string Dir;     // the bridge folder
    std::string DirArg;  // " -dir …" where a command that the page names needs it
    accounts::File File;
    driver::Shared Shared;
    std::function<std::unique_ptr<http::Client>(const http::ClientOptions&)> NewClient;
    tarnwel::Logf Logf;
};

}  // namespace tarnwel::driver
