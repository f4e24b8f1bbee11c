/*
 * Checks reading and writing through Encode, Decode and DecodeInto, mostly on one struct that
 * mixes the supported kinds of members. Results are compared as exact JSON and error texts, so a
 * change in member order or wording fails here. Strict rules serve the cases where unknown members
 * must be refused; the default rules serve those where reading goes on past them.
 */
#include "platform/json/record.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::json {
namespace {

// Read and written as its number, so On is 1.
enum class Mode : uint8_t { Off, On };

struct Part {
    uint16_t Id = 0;
    std::string Name;
};
void Describe(Fields& fields, Part& part) {
    fields("id", part.Id);
    fields("name", part.Name, OmitEmpty);
}

// Has its own JSON form: ToJson and FromJson beside it take the place of a Describe.
struct Color {
    int Red = 0;
};
// Only "red" can be read back. A round trip therefore needs Red to be 255, since "dark" is refused
// by FromJson.
Value ToJson(const Color& color) { return color.Red == 255 ? "red" : "dark"; }
Result<void> FromJson(const Value& from, Color& color) {
    if (from.Text() != "red") return Error("no such colour");
    color.Red = 255;
    return {};
}

// A record with one member of each kind.
struct Everything {
    Part Inner;
    bool Truth = false;
    int64_t Signed = 0;
    uint64_t Unsigned = 0;
    double Real = 0;
    Bytes Octets;
    std::array<uint8_t, 3> Numbers{};
    Mode Chosen = Mode::Off;
    Color Own;
    WallTime At;
    std::vector<Part> List;
    std::map<int, Part> ById;
    std::optional<int> Maybe;
    // Tells three cases apart: empty if the member is absent, holding an empty optional if it is
    // null, and otherwise holding a number.
    std::optional<std::optional<int>> Given;
    Value Raw;
};
void Describe(Fields& fields, Everything& all) {
    // Puts id and name directly into the outer object, ahead of "truth".
    fields.Embed(all.Inner);
    fields("truth", all.Truth, OmitEmpty);
    fields("signed", all.Signed, OmitEmpty);
    fields("unsigned", all.Unsigned, OmitEmpty);
    fields("real", all.Real, OmitEmpty);
    fields("octets", all.Octets, NullEmpty);
    fields("numbers", all.Numbers);
    fields("chosen", all.Chosen);
    fields("own", all.Own);
    fields("at", all.At);
    fields("list", all.List, NullEmpty);
    fields("byId", all.ById);
    fields("maybe", all.Maybe, OmitEmpty);
    fields("given", all.Given, OmitEmpty);
    fields("raw", all.Raw, OmitEmpty);
}

// The text has its members in the order of Describe, so encoding must return it unchanged. It
// includes the limits of int64_t and uint64_t, and a raw 1.10 that must keep its last zero.
// "maybe" is written despite being 0, because only an optional without a value is omitted.
TEST(Record, WritesAndReadsEachKindOfMember) {
    const char* const full =
        R"({"id":7,"name":"x","truth":true,"signed":-9223372036854775808,)"
        R"("unsigned":18446744073709551615,"real":0.5,"octets":"AP8=","numbers":[1,2,255],)"
        R"("chosen":1,"own":"red","at":"2026-12-20T01:15:51.25Z","list":[{"id":1},{"id":2}],)"
        R"("byId":{"-1":{"id":0},"20":{"id":3,"name":"y"}},"maybe":0,"given":null,)"
        R"("raw":{"z":1.10,"a":[null]}})";
    const auto all = Decode<Everything>(full, Strict);
    ASSERT_TRUE(all) << all.error().Text();
    EXPECT_EQ(all->Octets, kit::FromHex("00ff"));
    EXPECT_EQ(all->ById.at(20).Name, "y");
    EXPECT_EQ(Encode(*all), full);
}

// Members with OmitEmpty vanish, those with NullEmpty become null, and the others appear with
// their zero or empty values.
TEST(Record, WritesEmptyMembersAsTheyAreDeclared) {
    EXPECT_EQ(Encode(Everything{}),
              R"({"id":0,"octets":null,"numbers":[0,0,0],"chosen":0,"own":"dark",)"
              R"("at":"0001-01-01T00:00:00Z","list":null,"byId":{}})");
}

// Each text has one fault. Its message leads inwards, as from "list" to item 1 to the unknown "x".
TEST(Record, NamesWhatDoesNotFit) {
    const struct {
        const char* text;
        const char* want;
    } cases[] = {
        {R"({"colour":1})", "unknown member \"colour\""},
        {R"({"ID":1})", "unknown member \"ID\""},
        {R"({"list":[{"id":1,"x":2}]})", "list: item 1: unknown member \"x\""},
        {R"({"id":65536})", "id: 65536 is out of range"},
        {R"({"id":-1})", "id: -1 is out of range"},
        {R"({"id":1.0})", "id: 1.0 is not a whole number"},
        {R"({"id":"1"})", "id: a text where a whole number belongs"},
        {R"({"octets":"*"})", "octets: not base64"},
        {R"({"numbers":[1,2]})", "numbers: not a list of 3"},
        {R"({"numbers":[1,2,256]})", "numbers: item 3: 256 is out of range"},
        {R"({"byId":{"a":{}}})", "byId: unknown member \"a\""},
        {R"({"own":"blue"})", "own: no such colour"},
        {R"({"at":"yesterday"})", "at: not a time"},
        {"[]", "a list where an object belongs"},
    };
    for (const auto& c : cases) {
        const auto all = Decode<Everything>(c.text, Strict);
        EXPECT_EQ(all ? "read" : all.error().Text(), c.want) << c.text;
    }
}

TEST(Record, KeepsAbsentAndNullMembersAndReadsOnAfterAFault) {
    Everything all;
    all.Signed = 5;
    all.Maybe = 6;
    // Null leaves the plain number alone but empties the optional. The unknown "other" is no fault
    // under the default rules.
    EXPECT_TRUE(DecodeInto(R"({"signed":null,"maybe":null,"list":null,"other":1})", all));
    EXPECT_EQ(all.Signed, 5);
    EXPECT_EQ(all.Maybe, std::nullopt);

    EXPECT_FALSE(DecodeInto(R"({"id":"x","name":"kept"})", all));
    EXPECT_EQ(all.Inner.Name, "kept");
}

TEST(Record, MatchesNamesInAnyCaseWhenAsked) {
    const auto part = Decode<Part>(R"({"ID":4,"Name":"a"})", {.AnyCase = true});
    ASSERT_TRUE(part);
    // The names written come from Describe, not from the text that was read.
    EXPECT_EQ(Encode(*part), R"({"id":4,"name":"a"})");
}

TEST(Record, ReadsOnAfterAWrongType) {
    // Takes `into` by value and returns what was read, a space and the first error.
    const auto read = [](auto into, const char* text) {
        const auto outcome = DecodeInto(text, into);
        return Encode(into) + " " + (outcome ? "" : outcome.error().Text());
    };
    // The 7 holds no members, so it leaves an empty Part, and the item after it keeps its place.
    EXPECT_EQ(read(std::vector<Part>(), R"([{"id":"x","name":"a"},7,{"id":3}])"),
              R"([{"id":0,"name":"a"},{"id":0},{"id":3}] )"
              "item 1: id: a text where a whole number belongs");
    EXPECT_EQ(read(std::array<int, 3>(), "[1,true,3]"),
              "[1,0,3] item 2: true or false where a whole number belongs");
    // Key 1 is dropped because 7 cannot give a Part, while key 2 keeps its valid id. Only the
    // first fault, the key "x", is reported.
    EXPECT_EQ(read(std::map<int, Part>(), R"({"x":{},"1":7,"2":{"id":2,"name":2},"3":{"id":3}})"),
              R"({"2":{"id":2},"3":{"id":3}} unknown member "x")");
    EXPECT_EQ(read(std::optional<std::vector<int>>(), "[[],2]"),
              "[0,2] item 1: a list where a whole number belongs");
    // A list can give nothing to an int, so the optional stays empty, unlike the one above that
    // holds a list.
    EXPECT_EQ(read(std::optional<int>(), "[]"), "null a list where a whole number belongs");
}

}  // namespace
}  // namespace tarnwel::json
