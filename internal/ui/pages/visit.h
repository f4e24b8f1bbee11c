#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "internal/ui/store.h"
#include "platform/http/form.h"

namespace tarnwel::ui::pages {

// A request whose sender may call its route. On the routes that are open to anybody, its body stays
// with the sender until a handler asks for it, or for a value of its form.
class Visit {
public:
    Visit(const Context& context, http::Request& request, size_t maxBodySize)
        : Ctx(context), Request(request), MaxBodySize(maxBodySize) {}

    const Context& Ctx;
    http::Request& Request;
    const size_t MaxBodySize;  // the route's
    ui::Sender Sender;         // on the routes of paired apps

    Result<void> ReadBody();  // into Request.Body; later calls tell how the first went

    // The posted fields, then those of the query. A body that is too large or breaks off counts as
    // having none; where that would do harm, ask ReadForm first.
    const http::Form& Form();
    Result<void> ReadForm();
    std::string Value(std::string_view name) { return Form().Get(name); }
    bool Has(std::string_view name) { return Form().Has(name); }

    std::string Client() const { return Request.PeerHost(); }
    std::string BearerToken() const;  // "" without one
    bool IsHtmx() const { return Request.Headers.Has("HX-Request"); }

    // Leads the browser's whole window there, also when htmx asked for a fragment.
    http::Response Redirect(std::string_view target) const;

private:
    Result<http::Form> posted();

    std::optional<Result<void>> bodyRead;
    std::optional<http::Form> form;
    Result<void> outcome;  // of reading it
};

// A target that came with a request: itself if it is a path of this site, else "/".
std::string LocalPath(std::string_view target);

}  // namespace tarnwel::ui::pages
