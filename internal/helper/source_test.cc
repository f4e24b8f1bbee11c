/*
 * Checks the parser of sources and the choice among alternatives. The helpers turn a parsed list,
 * or the error in its place, into one string, so that good and bad texts share a table. The second
 * test replaces the home with a map of readings at fixed times.
 */
#include "internal/helper/source.h"

#include <gtest/gtest.h>

#include <map>

#include "base/text.h"

namespace tarnwel::helper {
namespace {

std::string show(const source& one) {
    switch (one.From) {
        case source::Kind::Number: return Format("{} by {}", one.Number, one.Divisor);
        case source::Kind::Weather: return "weather";
        case source::Kind::Home: return Format("<{}> <{}>", one.Accessory, one.Control);
    }
    // This is reached only by a value outside the enum, as each case returns.
    return "?";
}

std::string show(const alternatives& list) {
    std::string text;
    for (const auto& one : list) text += (text.empty() ? "" : " or ") + show(one);
    return text;
}

// Commas join the sources and "or" joins the alternatives of one source, so the result shows how
// the text was grouped.
std::string parsed(const std::string& text) {
    const auto sources = parseSources(text);
    if (!sources) return sources.error().Text();
    std::string shown;
    for (const auto& one : *sources) shown += (shown.empty() ? "" : ", ") + show(one);
    return shown;
}

TEST(Sources, Parse) {
    // With "home:a/" before it this makes 207 bytes, too long for one source but well within the
    // limit for a list.
    const std::string longName(200, 'x');
    const struct {
        std::string text;
        std::string want;
    } cases[] = {
        {"", ""},
        {"number:1,number:+49/,home:a1/c2", "1 by 1, 49 by 1, <a1> <c2>"},
        {"number:3/10|number:3/1|number:4/100|number:5/1000",
         "3 by 10 or 3 by 1 or 4 by 100 or 5 by 1000"},
        {"home:a/b/c|weather:temperature", "<a> <b/c> or weather"},

        {"number:0", R"(no number "0")"},
        {"number:50", R"(no number "50")"},
        {"number:-1", R"(no number "-1")"},
        {"number:1 ", R"(no number "1 ")"},
        {"number:2/5", "a number is divided by 10, 100 or 1000"},
        {" number:1", R"(unknown source " number")"},
        {"Weather:temperature", R"(unknown source "Weather")"},
        {"weather:humidity", "weather has only temperature"},
        {"home:lamp", R"(home source "lamp" isn't accessory/control)"},
        {"home:/c", R"(home source "/c" isn't accessory/control)"},
        {"home:my lamp/on", R"(home source "my lamp/on" isn't accessory/control)"},
        {"3", R"(source "3" has no kind)"},
        {"number:1||number:2", R"(source "" has no kind)"},
        {"number:1|number:1|number:1|number:1|number:1", "up to 4 alternatives"},
        {"number:1,,number:2", "an empty source"},
        {"number:1,", "an empty source"},
        {"home:a/b,home:a/b,home:a/b,home:a/b,home:a/b,home:a/b,home:a/b", "up to 6 sources"},
        {"home:a/" + longName, "a source is up to 200 bytes"},
        {std::string(601, ','), "sources are up to 600 bytes"},
    };
    // The 601 commas are also too many sources, but the length is checked before the text is
    // split, so that error comes first.
    for (const auto& c : cases) EXPECT_EQ(parsed(c.text), c.want) << c.text;
}

TEST(Sources, TheLatestKnownValueCounts) {
    // Numbers 2 and 3 share a time, to show that the order in the text decides a tie. Number 4 has
    // the clock's zero time, which must still count as a known reading.
    const std::map<int, Reading> values = {{1, {10, MonoTime(std::chrono::seconds(100))}},
                                           {2, {20, MonoTime(std::chrono::seconds(200))}},
                                           {3, {30, MonoTime(std::chrono::seconds(200))}},
                                           {4, {40, MonoTime()}}};
    const struct {
        const char* text;
        std::optional<double> want;
    } cases[] = {
        {"number:1|number:3|number:2", 30}, {"number:4|number:9", 40}, {"number:4|number:1", 10},
        {"number:9", std::nullopt},         {"", std::nullopt},
    };
    for (const auto& c : cases) {
        // The texts here must be valid, because the result is used without a check. An empty one
        // gives an empty list, and so no value.
        const auto got = freshest(*parseSource(c.text), [&](const source& one) {
            const auto found = values.find(one.Number);
            // A number without an entry, such as 9, is unknown and is passed over:
            // "number:4|number:9" gives 40.
            return found == values.end() ? std::nullopt : std::optional(found->second);
        });
        EXPECT_EQ(got, c.want) << c.text;
    }
}

}  // namespace
}  // namespace tarnwel::helper
