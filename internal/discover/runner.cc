/*
 * A worker thread calls `find` and stores the outcome in `last`, then sleeps until the period is
 * over or a request sets `asked`. The HTTP handlers only copy `last` or set that signal, so a
 * client doesn't wait for a search. `Running` goes up with the request itself, not when the worker
 * gets to it, and this merges requests that come close together.
 */
#include "internal/discover/runner.h"

#include <memory>

#include "base/text.h"
#include "platform/http/headers.h"
#include "platform/http/json_answer.h"

namespace tarnwel::discover {
namespace {

constexpr auto scanPeriod = std::chrono::hours(6);

http::Handler withToken(const std::string& token, std::function<http::Response()> answer) {
    return [token, answer = std::move(answer)](const Context&, const http::Request& request) {
        if (http::HasBearer(request, token)) return answer();
        auto refusal = http::PlainText(401, R"({"error":"unauthorized"})");
        refusal.Headers.Add("X-Content-Type-Options", "nosniff");
        return refusal;
    };
}

}  // namespace

Runner::Runner(const Context& context, Find find, Logf logf)
    : find(std::move(find)),
      logf(std::move(logf)),
      worker(context, "discover", [this](const Context& own) { run(own); }) {}

void Runner::run(const Context& context) {
    while (!context.Ended()) {
        scan(context);
        // One deadline covers the whole inner loop, so requested scans don't put off the periodic
        // one: after requests at hours 2 and 5 it still comes at hour 6.
        const Scope pause(context, scanPeriod);
        while (asked.Wait(pause)) scan(context);
    }
}

void Runner::ScanNow() {
    const MutexLock lock(mutex);
    if (!std::exchange(last.Running, true)) asked.Set();
}

Discovery Runner::Snapshot() const {
    const MutexLock lock(mutex);
    return last;
}

void Runner::scan(const Context& context) {
    MutexLock lock(mutex);
    last.Running = true;
    lock.Unlock();

    // The search takes seconds. The mutex is free meanwhile, or Snapshot and ScanNow would wait
    // for it.
    auto found = find(context);
    if (!found && !context.Ended()) logf("discover: {}", found.error());

    lock.Lock();
    last.Running = false;
    // `At` stays with the old list, so it tells the age of the devices shown and not the time of
    // the last attempt.
    if (!found) return;
    last.Devices = *std::move(found);
    last.At = context.Time().Now().Wall;
}

http::Handler Runner::Handler(const std::string& token, http::Handler next) {
    const auto list = [this] { return http::JsonAnswer(200, Snapshot()); };
    const auto start = [this] {
        ScanNow();
        return http::Response{.Status = 202};
    };
    const auto router = std::make_shared<http::Router>();
    router->AddUnread("GET /v1/discovered", withToken(token, list));
    router->AddUnread("POST /v1/discover", withToken(token, start));
    // Also gets the two paths above when the method differs, such as "POST /v1/discovered".
    router->AddUnread("/", std::move(next));
    return [router](const Context& context, http::Request request) {
        return router->Handle(context, std::move(request));
    };
}

}  // namespace tarnwel::discover
