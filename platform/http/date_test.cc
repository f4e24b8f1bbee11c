/*
 * Checks DateOf by writing each result back as text, with "none" for a header that it refuses.
 */
#include "platform/http/date.h"

#include <gtest/gtest.h>

#include "base/time_text.h"

namespace tarnwel::http {
namespace {

TEST(Date, OfAnAnswer) {
    // "Jux" fails the month lookup, day 45 gets as far as ParseTime, and the last two have the
    // wrong length.
    const std::pair<const char*, const char*> cases[] = {
        {"Sun, 06 Nov 1994 08:49:37 GMT", "1994-11-06T08:49:37Z"},
        {"Wed, 15 Jul 2026 06:35:00 GMT", "2026-07-15T06:35:00Z"},
        {"Wed, 15 Jux 2026 06:35:00 GMT", "none"},
        {"Wed, 45 Jul 2026 06:35:00 GMT", "none"},
        {"Wednesday, 15-Jul-26 06:35 GMT", "none"},
        {"", "none"},
    };
    for (const auto& [header, want] : cases) {
        const auto date = DateOf({{"date", header}});
        EXPECT_EQ(date ? TimeText(*date) : "none", want) << header;
    }
}

}  // namespace
}  // namespace tarnwel::http
