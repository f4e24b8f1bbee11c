#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/helper/config.h"
#include "internal/helper/reading.h"
#include "internal/helper/snapshot.h"
#include "matter/dm/node.h"
#include "platform/crypto/random.h"
#include "platform/http/client.h"
#include "platform/http/router.h"

namespace tarnwel::helper {

struct core;
struct kinds;
class bridge;

// The home's helper: timers, alerts and other accessories that rules of the home app can use, with
// their settings and what they are about to do.
//
// Any thread may call it. It must outlive the node that its endpoints are on.
class Helper {
public:
    // `saved` is what OnSave got last. `clock` and `random` must outlive the helper.
    static Result<std::unique_ptr<Helper>> New(Config config, helper::State saved, Clock& clock,
                                               crypto::Random& random = crypto::SystemRandom());
    ~Helper();

    // Puts all accessories on the node. To be called once, before anything else.
    Result<void> Add(const std::function<Result<void>(dm::Endpoint endpoint)>& add);
    // Does what is due, once a second unless it is idle, until the context ends.
    void Run(const Context& context);
    void Tick(const Moment& now);
    bool Idle() const;  // until somebody changes something, no tick has anything to do

    helper::State State() const;  // what is saved
    helper::Snapshot Snapshot() const;
    std::vector<std::string> Manifest() const;  // each entry in JSON
    // The settings for programs of the household, who know the token.
    http::Handler Handler(const std::string& token);

    Result<void> Cancel(int timer);
    // Presses the button of the web hook with this token, and gives its number.
    std::optional<int> CallHook(std::string_view token);
    // From now on comparisons and made-up sensors can ask for the home's values.
    void SetHomeValues(HomeValue value);
    // Fetches weather forecasts until the context ends; returns at once when nobody needs them.
    void RunWeather(const Context& context, http::Client& client);

private:
    Helper(Config config, helper::State saved, Clock& clock, crypto::Random& random);

    const std::unique_ptr<core> shared;
    const std::unique_ptr<kinds> all;
    const std::shared_ptr<bridge> whole;
};

}  // namespace tarnwel::helper
