#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/mutex.h"
#include "platform/http/client.h"
#include "platform/http/url.h"

namespace tarnwel::http {

// Single exchanges without redirects. Each one under way has a lane of its own, whose connection
// waits there for the next one to the same server.
class exchanges {
public:
    exchanges(const tls::Trust& trust, Duration keepIdle);  // `trust` must outlive it
    ~exchanges();

    Result<Response> Exchange(const Context& context, const ClientRequest& request);

private:
    struct lane;

    std::unique_ptr<lane> take();
    void giveBack(Clock& clock, std::unique_ptr<lane> used);
    void closeIdle();

    const tls::Trust& trust;
    const Duration keepIdle;

    Mutex mutex;
    std::vector<std::unique_ptr<lane>> idle GUARDED_BY(mutex);  // the longest idle first
    Clock* clock GUARDED_BY(mutex) = nullptr;
    std::unique_ptr<Timer> closing;  // set once under `mutex`; not guarded, as it ends without it
};

}  // namespace tarnwel::http
