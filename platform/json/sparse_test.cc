/*
 * Parses each text with one common shape and compares the encoded result with the wanted one.
 */
#include <gtest/gtest.h>

#include "platform/json/value.h"

namespace tarnwel::json {
namespace {

TEST(Sparse, KeepsWhatTheShapeHas) {
    // Keeps `a`, the `id` and `in.x` of each item of `list`, and plain `numbers`. The zeros are
    // only placeholders.
    const auto shape = Parse(R"({"a":0,"list":[{"id":0,"in":{"x":0}}],"numbers":[0]})").value();
    const struct {
        const char* name;
        const char* text;
        const char* want;
    } cases[] = {
        {"names count only in their place", R"({"b":{"a":1,"list":[{"id":2}]},"a":3,"id":4})",
         R"({"a":3})"},
        {"every item of a list",
         R"({"list":[{"no":[[1],{}],"id":1},{"in":{"y":1,"x":2},"no":0},7,{"id":"z"}],"a":true})",
         R"({"list":[{"id":1},{"in":{"x":2}},7,{"id":"z"}],"a":true})"},
        {"plain items", R"({"numbers":[1,2.5,null]})", R"({"numbers":[1,2.5,null]})"},
        {"another kind stays, but empty", R"({"a":[1,{"a":2}],"list":{"id":1}})",
         R"({"a":[],"list":{}})"},
        {"what is passed over is still checked", R"({"b":[1,],"a":1})", "malformed"},
    };
    for (const auto& c : cases) {
        const auto kept = ParseSparse(c.text, shape);
        // A failed parse becomes the word that the last case expects, so one comparison covers
        // both outcomes.
        EXPECT_EQ(kept ? Encode(*kept) : "malformed", c.want) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::json
