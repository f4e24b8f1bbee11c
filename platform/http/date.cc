/*
 * Turns the Date header into a time by cutting its fields out by position and handing them to
 * ParseTime in ISO order.
 */
#include "platform/http/date.h"

#include "base/text.h"
#include "base/time_text.h"

namespace tarnwel::http {

std::optional<WallTime> DateOf(const HeaderList& headers) {
    constexpr std::string_view form = "Sun, 06 Nov 1994 08:49:37 GMT";
    constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
    const auto text = headers.Get("Date");
    if (text.size() != form.size() || !text.ends_with(" GMT")) return {};
    const auto month = months.find(text.substr(8, 3));
    if (month == months.npos) return {};
    // "Nov" is found at 30, so 30 / 3 + 1 gives month 11.
    return ParseTime(Format("{}-{:02}-{}T{}Z", text.substr(12, 4), month / 3 + 1, text.substr(5, 2),
                            text.substr(17, 8)));
}

}  // namespace tarnwel::http
