#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/wait.h"
#include "base/worker.h"
#include "internal/discover/entry.h"
#include "platform/http/router.h"

namespace tarnwel::discover {

// Keeps the list of the network's devices fresh. Any thread may call it.
class Runner {
public:
    using Find = std::function<Result<std::vector<Entry>>(const Context& context)>;

    // Scans at once, every six hours and on request, until the context ends. Scans run one at a
    // time, on a thread of their own. A failed scan is logged and leaves the list unchanged.
    Runner(const Context& context, Find find, Logf logf);

    // Requests a scan, unless one is running. Doesn't wait.
    void ScanNow();
    Discovery Snapshot() const;

    // Serves "GET /v1/discovered" and "POST /v1/discover" to clients with the token, and passes all
    // other requests to `next`. The runner must outlive the handler.
    http::Handler Handler(const std::string& token, http::Handler next);

private:
    void run(const Context& context);
    void scan(const Context& context);

    const Find find;
    const Logf logf;
    Signal asked;

    mutable Mutex mutex;
    Discovery last GUARDED_BY(mutex) = {.Running = true};  // the first scan starts by itself

    Worker worker;
};

}  // namespace tarnwel::discover
