/*
 * Translates HTTP requests into calls on the helper and its kinds, and their results into status
 * codes. A request passes the token check first, then the router, which picks a handler by method
 * and path. For a change, that handler parses the accessory number, decodes the JSON body where
 * there is one, and leaves checking the values to the kind. The answer to a change is held back
 * until the configured flush has run.
 */
#include "base/text.h"
#include "internal/helper/helper.h"
#include "internal/helper/kinds.h"
#include "platform/http/headers.h"
#include "platform/http/json_answer.h"

// A JSON API for the settings.
namespace tarnwel::helper {
namespace {

constexpr size_t maxBodySize = 4096;

struct message {
    std::string Text;
};
void Describe(json::Fields& fields, message& message) { fields("message", message.Text); }

// The caller picks the status for a failure, because the same kind of error means a bad request
// for settings and a conflict for a cancel. Success has no body.
http::Response done(const Result<void>& result, int failed) {
    if (!result) return http::JsonError(failed, result.error().Text());
    return {.Status = 204};
}

// Gives nothing if the path's part isn't a number. It doesn't check the range, so 0 or 99 gets
// through to the caller.
std::optional<int> accessoryOf(const http::Request& request) {
    return ParseNumber<int>(request.PathValue("n"));
}

// A request whose body holds an accessory's new settings.
template <class Settings, class Set>
http::Handler setter(Set set) {
    // Holds its own copy of `set`, but whatever `set` refers to must outlive the handler.
    return [set](const Context&, const http::Request& request) {
        const auto accessory = accessoryOf(request);
        if (!accessory) return http::JsonError(400, "bad accessory number");
        // A body that was cut on arrival may look short enough, so the flag counts as well as the
        // size.
        if (request.BodyCut || request.Body.size() > maxBodySize) {
            return http::JsonError(400, Format("the body is over {} bytes", maxBodySize));
        }
        constexpr json::Rules rules{.RefuseUnknown = true, .FirstOnly = true};
        const auto wanted = json::Decode<Settings>(request.Body, rules);
        if (!wanted) return http::JsonError(400, wanted.error().Text());
        return done(set(*accessory, *wanted), 400);
    };
}

// The entries are JSON texts already. Parsing them makes the answer a list of objects instead of a
// list of quoted strings; each must be valid JSON, since the result is used unchecked.
json::Value manifest(const Helper& helper) {
    auto entries = json::Value::List();
    for (const auto& entry : helper.Manifest()) entries.Add(*json::Parse(entry));
    return entries;
}

http::Router routes(const Helper& helper, kinds& all) {
    http::Router routes;
    routes.Add("GET /v1/state", [&helper](const Context&, const http::Request&) {
        return http::JsonAnswer(200, helper.Snapshot());
    });
    routes.Add("GET /v1/manifest", [&helper](const Context&, const http::Request&) {
        return http::JsonAnswer(200, manifest(helper));
    });
    routes.Add("PUT /v1/timers/{n}", setter<timerSettings>([&all](int n, timerSettings wanted) {
                   // Without this step a missing duration would reach Set as absent. As 0 it is
                   // refused: {"label":"x"} gets "duration 0 s is out of range 1 to 604800".
                   wanted.Seconds = wanted.Seconds.value_or(0);  // makes it mandatory
                   return all.Timers.Set(n, wanted);
               }));
    routes.Add("POST /v1/timers/{n}/cancel", [&all](const Context&, const http::Request& request) {
        const auto timer = accessoryOf(request);
        // Sorting out unknown timers here leaves 409 for errors from Cancel, such as a timer that
        // isn't running.
        if (!timer || *timer < 1 || *timer > all.Timers.Count()) {
            return http::JsonError(404, "no such timer");
        }
        return done(all.Timers.Cancel(*timer), 409);
    });
    routes.Add("PUT /v1/alerts/{n}", setter<message>([&all](int n, const message& wanted) {
                   return all.Alerts.SetMessage(n, wanted.Text);
               }));
    routes.Add("PUT /v1/dates/{n}", setter<Dates>([&all](int n, const Dates& wanted) {
                   return all.DateRanges.Set(n, wanted);
               }));
    return routes;
}

}  // namespace

http::Handler Helper::Handler(const std::string& token) {
    // Copies of the handler share this one router. Its routes refer to this helper and its kinds
    // and don't keep them alive.
    const auto own = std::make_shared<const http::Router>(routes(*this, *all));
    const auto& flush = shared->config.Flush;
    return [own, token, flush](const Context& context, http::Request request) {
        // Comes before the routing, so that a client without the token gets 401 for unknown paths
        // too and can't find out which ones exist.
        if (!http::HasBearer(request, token)) return http::JsonError(401, "unauthorized");
        // Has to be read before the request is moved into the router.
        const bool changes = request.Method != "GET";
        auto answer = own->Handle(context, std::move(request));
        // Runs after refused changes as well, since it depends on the method and not on the
        // answer.
        if (changes && flush) flush();
        return answer;
    };
}

}  // namespace tarnwel::helper
