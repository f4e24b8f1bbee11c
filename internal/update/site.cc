#include "internal/update/site.h"

#include "base/text.h"
#include "platform/http/url.h"

namespace tarnwel::update {

std::string Site::Host() const {
    const auto url = IsSet() ? http::ParseUrl(Bases.front()) : std::nullopt;
    return url ? url->Host : "";
}

const Site& OwnSite() {
    static const Site site = [] {
        Site chosen;
        for (const auto base : Words(RELEASE_SITES)) chosen.Bases.emplace_back(base);
        for (const auto key : Words(RELEASE_KEYS)) chosen.Keys.emplace_back(key);
        chosen.Page = HELPER_PAGE;
        return chosen;
    }();
    return site;
}

}  // namespace tarnwel::update
