/*
 * Reads a request's body and fields at most once and keeps the results, so handlers can ask for
 * values in any order. It also builds redirects that work under htmx and limits return targets to
 * paths of this site.
 */
#include "internal/ui/pages/visit.h"

#include <algorithm>

#include "base/text.h"
#include "platform/http/bearer.h"

namespace tarnwel::ui::pages {

Result<void> Visit::ReadBody() {
    if (!bodyRead) bodyRead = Request.ReadBody(MaxBodySize);
    return *bodyRead;
}

Result<http::Form> Visit::posted() {
    TRY(ReadBody());
    return http::PostedForm(Request);
}

const http::Form& Visit::Form() {
    if (form) return *form;
    auto fields = posted();
    if (!fields) outcome = fields.error();
    // A failed read leaves an empty form, which the query's fields still fill; the error stays in
    // outcome for ReadForm.
    form = std::move(fields).value_or(http::Form());
    for (const auto& [name, value] : http::Form::Parse(Request.Query()).value_or(http::Form())) {
        form->Add(name, value);
    }
    return *form;
}

Result<void> Visit::ReadForm() {
    Form();
    return outcome;
}

std::string Visit::BearerToken() const { return http::BearerToken(Request); }

http::Response Visit::Redirect(std::string_view target) const {
    const auto is = [&](std::string_view header) { return Request.Headers.Get(header) == "true"; };
    // A 303 would be followed within htmx's own request and the target page would land in the
    // fragment, so such requests get HX-Redirect instead.
    if (is("HX-Request") && !is("HX-Boosted") && !is("HX-History-Restore-Request")) {
        return {.Status = 204, .Headers = {{"HX-Redirect", std::string(target)}}};
    }
    return http::SeeOther(std::string(target));
}

std::string LocalPath(std::string_view target) {
    // Browsers read a backslash as a slash, and pass over tabs and line ends.
    const auto misleads = [](unsigned char c) { return c == '\\' || c < 0x20 || c == 0x7f; };
    const bool isLocal = target.starts_with('/') && !target.starts_with("//") &&
                         std::none_of(target.begin(), target.end(), misleads);
    return isLocal ? std::string(target) : "/";
}

}  // namespace tarnwel::ui::pages
