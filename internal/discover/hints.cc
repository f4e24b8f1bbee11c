/*
 * Keeps what drivers tell about makers' MAC prefixes and service types, and looks it up for a
 * device that was found. The first hint for a prefix or a word wins; later ones are ignored.
 */
#include "internal/discover/hints.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::discover {

void Hints::AddBrand(std::string_view prefix, std::string_view brand, std::string_view driver) {
    macBrands.try_emplace(LowerCase(prefix), Brand{std::string(brand), std::string(driver)});
}

void Hints::AddService(std::string_view type, std::string_view brand, std::string_view driver) {
    constexpr std::string_view domain = ".local";
    // "_sun._tcp.local" becomes "_sun._tcp", whose two labels give the word "sun". A type with
    // more or fewer labels is ignored.
    if (type.ends_with(domain)) type.remove_suffix(domain.size());
    const auto labels = Split(type, '.');
    if (labels.size() != 2) return;
    const auto word = LowerCase(labels[0].substr(labels[0].starts_with('_') ? 1 : 0));
    const bool isNew =
        serviceBrands.try_emplace(word, Brand{std::string(brand), std::string(driver)}).second;
    if (isNew && std::ranges::find(services, type) == services.end()) services.emplace_back(type);
}

const Hints::Brand* Hints::OfMAC(std::string_view address) const {
    // The first 8 characters are the prefix; a shorter address is compared whole.
    const auto found = macBrands.find(LowerCase(address.substr(0, sizeof "aa:bb:cc" - 1)));
    return found == macBrands.end() ? nullptr : &found->second;
}

const Hints::Brand* Hints::OfService(std::string_view word) const {
    // The word must come in lower case and without its underscore, as AddService stores it.
    const auto found = serviceBrands.find(word);
    return found == serviceBrands.end() ? nullptr : &found->second;
}

}  // namespace tarnwel::discover
