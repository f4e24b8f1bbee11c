#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "platform/http/message.h"

namespace tarnwel::http {

// Answers a request; needs no socket. Any number may run at once. The context ends when the server
// stops or the client leaves. A function that takes `const Request&` works too. A handler that
// reads the body itself, or passes the request on, takes it by value.
using Handler = std::function<Response(const Context& context, Request request)>;

// The answer to a request whose ReadBody failed: 413, 408 or 400.
Response BodyRefused(const Error& error);

// Finds the handler by method and path.
//
//     router.Add("GET /v1/timers/{n}", …);  // PathValue("n") is one segment, unescaped
//     router.Add("GET /static/", …);        // everything below
//     router.Add("/{$}", …);                // "/" alone, any method
//
// If several patterns match, the first segment where they differ decides: the more exact one wins.
// GET also matches HEAD. Each segment of the path is unescaped by itself, so an escaped slash
// doesn't divide segments.
class Router {
public:
    static constexpr size_t DefaultMaxBodySize = 1 << 20;

    // The handler gets the request with its body. A longer body is answered with 413.
    void Add(std::string_view pattern, Handler handler, size_t maxBodySize = DefaultMaxBodySize);
    // The handler gets only the head, and calls ReadBody if it wants the body.
    void AddUnread(std::string_view pattern, Handler handler);

    // 404 for an unknown path, 405 with "Allow" for another method.
    Response Handle(const Context& context, Request request) const;

private:
    struct route {
        std::string Method;  // "" is any
        std::vector<std::string> Segments;
        bool Subtree;
        Handler Handle;
    };
    struct match {
        const route* Route = nullptr;
        std::vector<Header> Values;
        std::set<std::string> OtherMethods;  // methods that this path accepts
    };

    match find(const Request& request) const;

    std::vector<route> routes;  // the most exact first
};

}  // namespace tarnwel::http
