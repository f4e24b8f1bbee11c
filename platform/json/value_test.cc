/*
 * Checks how JSON is read, written, limited and changed. Most tests parse a text and compare the
 * encoded result, or the error's text, with a wanted string.
 */
#include "platform/json/value.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::json {
namespace {

// Gives the value or the error as one string, so that a table can hold either. Plain markup leaves
// <, > and & as they are.
std::string readAndWritten(std::string_view text, const Rules& rules = Lenient) {
    const auto value = Parse(text, rules);
    return value ? Encode(*value, Compact, Markup::Plain) : value.error().Text();
}

TEST(Json, ReadsWhatItWrites) {
    // In the octets case, FF is invalid and C3 lacks its second octet, so each becomes U+FFFD and
    // the bracket survives. In the case with three halves, the first stands alone, the next two
    // form a pair, and the escaped backslash starts no surrogate.
    const struct {
        const char* text;
        const char* want;
    } cases[] = {
        {" { \"b\" : 1 , \"a\" : [ true , null , \"x\" ] } ", R"({"b":1,"a":[true,null,"x"]})"},
        {"[]", "[]"},
        {"{}", "{}"},
        {"18446744073709551615", "18446744073709551615"},
        {"-9223372036854775808", "-9223372036854775808"},
        {"123456789012345678901234567890", "123456789012345678901234567890"},
        {"[1.10, 1E+2, -0, 0.0]", "[1.10,1E+2,-0,0.0]"},
        {R"("\u00e9\ud83d\ude00\/\b")", "\"é😀/\\u0008\""},
        {"\"a\xff\xc3(\"", "\"a\uFFFD\uFFFD(\""},
        {R"("cut \ud83d")", "\"cut \uFFFD\""},
        {R"("\ud83d\ud83d\ude00 \\ud83d")", "\"\uFFFD😀 \\\\ud83d\""},
        {"\xEF\xBB\xBF{}", "{}"},
    };
    for (const auto& c : cases) EXPECT_EQ(readAndWritten(c.text), c.want) << c.text;
}

TEST(Json, RefusesAndNamesThePlace) {
    // Columns count from 1: the unquoted word after "password" starts at column 14, and the
    // message doesn't repeat it. The texts are string_views because one contains a zero octet, at
    // which a plain C string would end.
    const struct {
        std::string_view text;
        const char* want;
    } cases[] = {
        {"", "json: line 1, column 1: unexpected end of input"},
        {"{\n  \"a\": 1,\n}", "json: line 3, column 1: unexpected '}'; expected string literal"},
        {"{\"password\": secret}", "json: line 1, column 14: invalid literal"},
        {"[1] 2", "json: line 1, column 5: unexpected number literal; expected end of input"},
        {"[01]", "json: line 1, column 3: unexpected number literal; expected ']'"},
        {"[NaN]", "json: line 1, column 2: invalid literal"},
        {"1e999", "json: line 1, column 5: number out of range"},
        {std::string_view("{}\0x", 4), "json: line 1, column 3: invalid literal"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(readAndWritten(c.text), c.want) << c.text;
        EXPECT_TRUE(Is(Parse(c.text).error(), ErrSyntax)) << c.text;
    }
}

TEST(Json, ReadsOnlyTheFirstValue) {
    EXPECT_EQ(readAndWritten("{\"a\":1} and more", {.FirstOnly = true}), "{\"a\":1}");
}

TEST(Json, LimitsWhatStrangersSend) {
    EXPECT_EQ(readAndWritten(std::string(100, '[') + std::string(100, ']')).size(), 200);
    EXPECT_EQ(readAndWritten(std::string(1'000'000, '[')), "json: nested too deeply");
    // The list itself counts too: [1,2] makes three values and just fits, [1,2,3] makes four.
    EXPECT_EQ(readAndWritten("[1,2]", {.MaxValues = 3}), "[1,2]");
    EXPECT_EQ(readAndWritten("[1,2,3]", {.MaxValues = 3}), "json: too many values");
}

TEST(Json, WritesForPagesAndPeople) {
    auto value = Value::Object();
    value.Set("text", "<a href=\"x\">&\u2028\x01\n");
    // Set returns the stored child, so the chained call puts "list" into "empty" and not next to
    // it.
    value.Set("empty", Value::Object()).Set("list", Value::List());
    // 1 << 63 is one more than int64_t holds, and dividing by 0.0 gives infinity, which is written
    // as null.
    value.Set("numbers", Value::List({-1, uint64_t{1} << 63, 0.1, 1e21, 5.0, 1.0 / 0.0}));
    EXPECT_EQ(Encode(value, Indented), R"({
  "text": "\u003ca href=\"x\"\u003e\u0026\u2028\u0001\n",
  "empty": {
    "list": []
  },
  "numbers": [
    -1,
    9223372036854775808,
    0.1,
    1e+21,
    5,
    null
  ]
})");
    EXPECT_EQ(Encode("<&>", Compact, Markup::Plain), "\"<&>\"");
}

TEST(Json, AnswersEveryQuestion) {
    auto value = *Parse(R"({"a": {"b": [7, "x", 1.5]}, "c": 1, "c": 2})");
    EXPECT_EQ(value["a"]["b"][0].Whole(), 7);
    EXPECT_EQ(value["a"]["b"][1].Text(), "x");
    EXPECT_EQ(value["a"]["b"][2].Whole(), std::nullopt);
    EXPECT_EQ(value["a"]["b"][2].Real(), 1.5);
    // A missing name gives null, and null answers the index and the next name with null again.
    EXPECT_TRUE(value["a"]["none"][9]["none"].IsNull());
    EXPECT_EQ(value["c"].Whole(), 2);

    // Both members named "c" collapse into one, in the place of the first.
    value.Set("c", 3);
    value.Remove("a");
    EXPECT_EQ(Encode(value), R"({"c":3})");
}

TEST(Json, AValueCanBecomeAPartOfItself) {
    auto value =
        *Parse(R"({"result":{"a":"too long to lie in the string itself","list":[[1],2]}})");
    // The right side lies inside the value that is replaced. The steps leave first the inner
    // object, then its list, and at last the 2, which is moved rather than copied.
    value = value["result"];
    value = value["list"];
    EXPECT_EQ(Encode(value), "[[1],2]");
    value = std::move(value.MakeList().back());
    EXPECT_EQ(Encode(value), "2");
}

}  // namespace
}  // namespace tarnwel::json
