/*
 * Feeds short JSON texts to the check of the hue.json form and compares the error's text with the
 * one expected.
 */
#include "internal/drivers/hue/file.h"

#include <gtest/gtest.h>

namespace tarnwel::hue {
namespace {

TEST(HueFile, IsCheckedStrictly) {
    // List entries are counted from 1 in the errors: for {} followed by {"fade":45} the error
    // names fade 2, so the empty entry before it has passed.
    const struct {
        const char* content;
        // Empty if the content must pass. Otherwise it is the whole error text, so a change of
        // wording fails too.
        const char* want;
    } cases[] = {
        {R"({"hue":{"bridge_ip":"10.0.0.2","app_key":"k","timeout":null},"lights":[{"name":"a","expose":true}],
             "fades":[{"name":"Sunrise","fade":"45m","end_kelvin":2700.5}]})",
         ""},
        {R"({"hue":{"key":"k"}})", R"(hue.json: unknown field "hue.key")"},
        {R"({"hue.app_key":"k"})", R"(hue.json: unknown field "hue.app_key")"},
        {R"({"hue":{"app_key":1234}})", R"(hue.json: "hue.app_key" must be a string)"},
        {R"({"lights":{}})", R"(hue.json: "lights" must be a list)"},
        {R"({"fades":[{},{"fade":45}]})",
         R"(hue.json: fade 2: "fade" must be a duration such as "30m")"},
        {R"({"lights":[{"hold":"1m"}]})", R"(hue.json: light 1: unknown field "hold")"},
        {"[]", "hue.json: an object is expected"},
    };
    for (const auto& c : cases) {
        const auto checked = File().Check(c.content);
        EXPECT_EQ(checked ? "" : checked.error().Text(), c.want) << c.content;
    }
}

}  // namespace
}  // namespace tarnwel::hue
