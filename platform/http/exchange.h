#pragma once

#include <memory>
#include <vector>

#include "base/mutex.h"
#include "platform/http/client.h"

namespace tarnwel::http {

class lane;

// Single exchanges without redirects. Each exchange in progress has a lane of its own. Afterwards
// the lane keeps its connection for the next exchange with the same server.
class exchanges {
public:
    explicit exchanges(const ClientOptions& options);  // `options` must outlive it
    ~exchanges();

    Result<Response> Exchange(const Context& context, const ClientRequest& request);
    Result<StreamedResponse> Open(const Context& context, const ClientRequest& request);

private:
    std::unique_ptr<lane> take();
    void giveBack(Clock& clock, std::unique_ptr<lane> used);
    void closeIdle();

    const ClientOptions& options;

    Mutex mutex;
    std::vector<std::unique_ptr<lane>> idle GUARDED_BY(mutex);  // the longest idle first
    Clock* clock GUARDED_BY(mutex) = nullptr;
    // Set once under `mutex`; not guarded, as its destructor runs without it.
    std::unique_ptr<Timer> closing;
};

}  // namespace tarnwel::http
