/*
 * Picks the handler for a request from a list of routes kept in order, so that the first one that
 * fits is also the most exact. Add wraps a handler so that the body is read first, and AddUnread
 * parses the pattern and inserts the route at its place. Handle lets find walk the list, then runs
 * the route or answers 404 or 405 from what find gathered. Nothing here locks the list, so add the
 * routes before requests arrive.
 */
#include "platform/http/router.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"

namespace tarnwel::http {
namespace {

bool isPlace(std::string_view segment) { return segment.starts_with('{'); }

// A sort key: smaller means more exact. It compares the paths segment by segment.
std::string exactness(const std::vector<std::string>& segments, bool subtree) {
    // A subtree's '2' sorts after both kinds of segment: "/v1/timers/first" gives "000",
    // "/v1/timers/{n}" "001", "/static/" "02" and "/" alone "2", so "/" comes last.
    std::string ranks;
    for (const auto& segment : segments) ranks += isPlace(segment) ? '1' : '0';
    return subtree ? ranks + '2' : ranks;
}

// The unescaped segments of an escaped path. "/a/" has an empty one at its end.
std::vector<std::string> segmentsOf(std::string_view path) {
    std::vector<std::string> segments;
    for (const auto segment : Split(path, '/')) segments.push_back(Unescape(segment));
    return segments;
}

bool matches(const std::vector<std::string>& pattern, bool subtree,
             const std::vector<std::string>& path, std::vector<Header>& values) {
    // A subtree wants more segments than its pattern has, if only an empty one. So "/static/"
    // takes the path "/static/" (two segments against one) but not "/static".
    if (subtree ? path.size() <= pattern.size() : path.size() != pattern.size()) return false;
    for (size_t i = 0; i < pattern.size(); i++) {
        if (!isPlace(pattern[i])) {
            if (pattern[i] != path[i]) return false;
        } else if (path[i].empty()) {
            return false;
        } else {
            values.push_back({pattern[i].substr(1, pattern[i].size() - 2), path[i]});
        }
    }
    return true;
}

Response plain(int status) { return PlainText(status, Response{.Status = status}.StatusText()); }

}  // namespace

Response BodyRefused(const Error& error) {
    return plain(Is(error, ErrBodyTooLong) ? 413 : Is(error, ErrTimeout) ? 408 : 400);
}

void Router::Add(std::string_view pattern, Handler handler, size_t maxBodySize) {
    AddUnread(pattern,
              [handler = std::move(handler), maxBodySize](const Context& context, Request request) {
                  // Only the chosen route knows its limit, so the body is read here and not before
                  // the search.
                  if (const auto read = request.ReadBody(maxBodySize); !read)
                      return BodyRefused(read.error());
                  return handler(context, std::move(request));
              });
}

void Router::AddUnread(std::string_view pattern, Handler handler) {
    const auto blank = pattern.find(' ');
    const auto hasMethod = blank != std::string_view::npos;
    route added;
    added.Method = hasMethod ? pattern.substr(0, blank) : "";
    added.Handle = std::move(handler);
    const auto path = hasMethod ? pattern.substr(blank + 1) : pattern;
    for (const auto segment : Split(path.substr(1), '/')) added.Segments.emplace_back(segment);
    added.Subtree = added.Segments.back().empty();
    if (added.Subtree) added.Segments.pop_back();
    // This follows the subtree check, so that the empty segment isn't taken for a trailing slash.
    // It fits only an empty last segment.
    if (!added.Segments.empty() && added.Segments.back() == "{$}") added.Segments.back().clear();

    const auto before = [](const route& a, const route& b) {
        const auto left = exactness(a.Segments, a.Subtree);
        const auto right = exactness(b.Segments, b.Subtree);
        return left != right ? left < right : !a.Method.empty() && b.Method.empty();
    };
    // The route goes behind its equals: of two with the same rank, the one added first is tried
    // first.
    routes.insert(std::upper_bound(routes.begin(), routes.end(), added, before), added);
}

Router::match Router::find(const Request& request) const {
    match found;
    const auto path = request.Path();
    if (!path.starts_with('/')) return found;
    const auto segments = segmentsOf(path.substr(1));
    for (const auto& route : routes) {
        std::vector<Header> values;
        if (!matches(route.Segments, route.Subtree, segments, values)) continue;
        const bool takes = route.Method.empty() || route.Method == request.Method ||
                           (route.Method == "GET" && request.Method == "HEAD");
        if (takes) {
            found.Route = &route;
            found.Values = std::move(values);
            return found;
        }
        // The search goes on, as a less exact route may take the method: a POST to "/" passes "GET
        // /{$}" and ends at "/".
        found.OtherMethods.insert(route.Method);
    }
    return found;
}

Response Router::Handle(const Context& context, Request request) const {
    auto found = find(request);
    if (found.Route != nullptr) {
        request.PathValues = std::move(found.Values);
        return found.Route->Handle(context, std::move(request));
    }
    if (found.OtherMethods.empty()) return NotFound();
    auto response = plain(405);
    response.Headers.Add("Allow", JoinTexts(found.OtherMethods, ", "));
    return response;
}

}  // namespace tarnwel::http
