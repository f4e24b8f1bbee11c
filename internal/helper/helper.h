#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/helper/config.h"
#include "internal/helper/source.h"
#include "internal/helper/state.h"
#include "matter/dm/node.h"
#include "platform/crypto/random.h"
#include "platform/http/client.h"
#include "platform/http/router.h"

namespace tarnwel::helper {

struct core;
struct kinds;
class bridge;

// The home's helper: timers, alerts and other accessories for the home app's rules, with their
// settings and their current state.
//
// Any thread may call it. It must outlive the node that its endpoints are on.
class Helper {
public:
    // `saved` is the last state that OnSave got. `clock` and `random` must outlive the helper.
    static Result<std::unique_ptr<Helper>> New(Config config, helper::State saved, Clock& clock,
                                               crypto::Random& random = crypto::SystemRandom());
    ~Helper();

    // Puts all accessories on the node. Call it once, before anything else.
    Result<void> Add(const std::function<Result<void>(dm::Endpoint endpoint)>& add);
    // Runs a tick every second, unless the helper is idle, until the context ends.
    void Run(const Context& context);
    void Tick(const Moment& now);
    bool Idle() const;  // no tick has anything to do before the next change

    helper::State State() const;  // the saved state
    helper::Snapshot Snapshot() const;
    std::vector<std::string> Manifest() const;  // each entry as JSON
    // The settings API for programs of the household, which need the token; "" lets nobody in.
    // Changes are answered when they are on the disk. The helper must outlive the handler.
    http::Handler Handler(const std::string& token);

    Result<void> Cancel(int timer);
    // Presses the button of the web hook with this token, and returns its number.
    std::optional<int> CallHook(std::string_view token);
    // Lets comparisons and made-up sensors read the home's values.
    void SetHomeValues(HomeValue value);
    // Fetches weather forecasts until the context ends. Returns at once if nothing needs them.
    void RunWeather(const Context& context, http::Client& client);

private:
    Helper(Config config, helper::State saved, Clock& clock, crypto::Random& random);

    const std::unique_ptr<core> shared;
    const std::unique_ptr<kinds> all;
    const std::shared_ptr<bridge> whole;
};

}  // namespace tarnwel::helper
