/*
 * A fake clock and a `find` that blocks on a queue give the test full control: a scan lasts until
 * finish() supplies its outcome. Each scan leaves a mark in `begun`, so the test can wait for one
 * to start or see that none did. Requests go through the real handler, where status 418 shows that
 * `next` was reached.
 */
#include "internal/discover/runner.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"

namespace tarnwel::discover {
namespace {

using std::chrono::hours;

// The test decides when each scan ends, and with what result.
struct Running : testing::Test {
    std::string ask(const std::string& method, const std::string& path,
                    const std::string& authorization = "Bearer sesame") {
        const auto next = [](const Context&, const http::Request&) {
            return http::Response{.Status = 418};
        };
        const auto answer = runner.Handler("sesame", next)(
            life,
            {.Method = method, .Target = path, .Headers = {{"Authorization", authorization}}});
        return Format("{} {}", answer.Status, answer.Body);
    }

    void finish(Result<std::vector<Entry>> outcome) {
        ASSERT_TRUE(outcomes.Push(life, std::move(outcome)));
        // Push returns before the worker has stored the outcome. A ScanNow() in that gap would
        // still find the scan running and be dropped.
        ASSERT_TRUE(kit::Eventually([&] { return !runner.Snapshot().Running; }));
    }

    kit::FakeClock clock;
    const Context life = Context::Root(clock);
    Queue<int> begun{9};
    Queue<Result<std::vector<Entry>>> outcomes{1};
    kit::Log log;
    // Declared last, because its thread starts at once and uses the clock, the queues and the log.
    Runner runner{life,
                  [this](const Context& context) -> Result<std::vector<Entry>> {
                      begun.Offer(0);
                      TRY(auto outcome, outcomes.Pop(context));
                      return outcome;
                  },
                  log.Print()};
};

TEST_F(Running, ScansOneAtATimeAndKeepsTheListAfterAFailure) {
    ASSERT_TRUE(begun.Pop(life));
    EXPECT_EQ(ask("GET", "/v1/discovered"), "200 {\"running\":true,\"devices\":[]}\n");
    // The first scan still runs, so this is answered with 202 but starts nothing, as the empty
    // `begun` shows below.
    EXPECT_EQ(ask("POST", "/v1/discover"), "202 ");
    finish(std::vector<Entry>{{.Key = "k", .Kind = "ssdp", .Sources = {"ssdp"}}});
    const auto listed = ask("GET", "/v1/discovered");
    EXPECT_EQ(listed, R"(200 {"at":"2026-10-17T19:41:48Z","running":false,"devices":)"
                      R"([{"key":"k","kind":"ssdp","status":"unsupported","sources":["ssdp"]}]})"
                      "\n");

    // The worker must be in its pause before the clock moves. Otherwise the six hours would count
    // from the later time, and the last step of this test wouldn't end them.
    clock.AwaitTimer(hours(6));
    clock.Advance(hours(5));
    EXPECT_EQ(begun.Size(), 0U);  // requests during a scan are dropped
    runner.ScanNow();
    ASSERT_TRUE(begun.Pop(life));
    finish(Error("no network"));
    EXPECT_EQ(log.Text(), "discover: no network\n");
    // The same text as before, with the same "at": a failure changes neither the list nor its
    // time.
    EXPECT_EQ(ask("GET", "/v1/discovered"), listed);

    // Five hours and one make six since the pause began, although a requested scan came in
    // between.
    clock.Advance(hours(1));
    EXPECT_TRUE(begun.Pop(life));
}

TEST_F(Running, OnlyTheExactTokenOpensItsTwoRoutes) {
    // The scheme must match by case as well as the token, so "bearer sesame" is refused.
    for (const auto* wrong : {"", "Bearer", "bearer sesame", "Bearer Sesame"}) {
        EXPECT_EQ(ask("GET", "/v1/discovered", wrong), "401 {\"error\":\"unauthorized\"}\n");
        EXPECT_EQ(ask("POST", "/v1/discover", wrong), "401 {\"error\":\"unauthorized\"}\n");
    }
    EXPECT_EQ(ask("POST", "/v1/discovered"), "418 ");
    EXPECT_EQ(ask("GET", "/v1/state"), "418 ");
}

}  // namespace
}  // namespace tarnwel::discover
