#pragma once

#include <string_view>

#include "base/clock.h"
#include "base/mutex.h"
#include "platform/crypto/hash.h"

namespace tarnwel::home {

// The pairing code that the companion app has written into the helper and now shows to the web
// page. It works once, for 2 minutes. Any thread may call it.
class Codes {
public:
    // Replaces an earlier code; "" removes it.
    void Offer(std::string_view code, MonoTime now);
    // A wrong code leaves the offer valid.
    bool Take(std::string_view code, MonoTime now);

private:
    Mutex mutex;
    crypto::Sha256Sum sum GUARDED_BY(mutex){};
    MonoTime until GUARDED_BY(mutex);  // MonoTime{}: no offer
};

}  // namespace tarnwel::home
