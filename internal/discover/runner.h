#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/wait.h"
#include "internal/discover/entry.h"
#include "platform/http/router.h"

namespace tarnwel::discover {

// Keeps the list of the network's devices fresh. Any thread may call it.
class Runner {
public:
    using Find = std::function<Result<std::vector<Entry>>(const Context& context)>;

    Runner(Find find, Logf logf);

    // Scans at once, every six hours and when asked, until the context ends. All scans run here,
    // one at a time; one that fails is logged and leaves the list as it was.
    void Run(const Context& context);
    // Asks for a scan, unless one is under way. Doesn't wait.
    void ScanNow();
    Discovery Snapshot() const;

    // "GET /v1/discovered" and "POST /v1/discover" for whoever knows the token; everything else
    // goes to `next`. The runner must outlive the handler.
    http::Handler Handler(const std::string& token, http::Handler next);

private:
    void scan(const Context& context);

    const Find find;
    const Logf logf;
    Signal asked;

    mutable Mutex mutex;
    Discovery last GUARDED_BY(mutex) = {.Running = true};  // the first scan needs no asking
};

}  // namespace tarnwel::discover
