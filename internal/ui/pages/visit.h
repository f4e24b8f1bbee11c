#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "internal/ui/store.h"
#include "platform/http/form.h"

namespace tarnwel::ui::pages {

// A request from somebody who may call its route. On routes that are open to anybody, the body
// isn't read until a handler asks for it or for a value of its form.
class Visit {
public:
    Visit(const Context& context, http::Request& request, size_t maxBodySize)
        : Ctx(context), Request(request), MaxBodySize(maxBodySize) {}

    const Context& Ctx;
    http::Request& Request;
    const size_t MaxBodySize;  // the route's
    ui::Sender Sender;         // set on the routes of paired apps

    Result<void> ReadBody();  // into Request.Body; later calls return the first result

    // The posted fields, then those of the query. A body that is too large or incomplete counts as
    // having no fields. Where that would do harm, call ReadForm first.
    const http::Form& Form();
    Result<void> ReadForm();
    std::string Value(std::string_view name) { return Form().Get(name); }
    bool Has(std::string_view name) { return Form().Has(name); }

    std::string Client() const { return Request.PeerHost(); }
    std::string BearerToken() const;  // "" without one
    bool IsHtmx() const { return Request.Headers.Has("HX-Request"); }

    // Sends the whole browser window there, even if htmx asked for a fragment.
    http::Response Redirect(std::string_view target) const;

private:
    Result<http::Form> posted();

    std::optional<Result<void>> bodyRead;
    std::optional<http::Form> form;
    Result<void> outcome;  // of reading the form
};

// Checks a target that came with a request: returns it if it is a path of this site, else "/".
std::string LocalPath(std::string_view target);

}  // namespace tarnwel::ui::pages
