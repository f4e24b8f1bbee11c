#pragma once

#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/drivers/simplisafe/client.h"
#include "tests/kit/clock.h"
#include "tests/kit/http.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::simplisafe {

using namespace std::chrono_literals;

inline const std::string tokenUrl = "https://auth.simplisafe.com/oauth/token";
inline const std::string apiUrl = "https://api.simplisafe.com/v1/";

// A signed-in client with a fake cloud.
struct CloudTest : testing::Test {
    Token tokenFor(Duration life) const { return {"a0", "r0", clock.Now().Wall + life, 7}; }

    // The requests since the last call, each on a line, without the API's address.
    std::string asked() const {
        std::string lines;
        for (const auto& request : web->TakeRequests()) {
            const size_t skip = request.Url.starts_with(apiUrl) ? apiUrl.size() : 0;
            lines += request.Method + " " + request.Url.substr(skip);
            lines += request.Body.empty() ? "\n" : " " + request.Body + "\n";
        }
        return lines;
    }

    kit::FakeClock clock;
    const Context root = Context::Root(clock);
    kit::Log log;
    const std::shared_ptr<kit::FakeClient> web = std::make_shared<kit::FakeClient>();
    Client client{root, web, tokenFor(24h)};
};

}  // namespace tarnwel::simplisafe
