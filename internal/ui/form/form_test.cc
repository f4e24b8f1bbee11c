/*
 * Checks how posted form values are merged into a stored JSON object and how a view of that object
 * is posted back. `applied` turns stored text and a post into either compact JSON or the error's
 * text, so both outcomes compare as plain strings. `posted` turns a view into a post, which closes
 * the circle from object to view to post to object. Expected objects list their members by name,
 * since EncodeObject sorts them.
 */
#include "internal/ui/form/form.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace tarnwel::form {
namespace {

using cards::Kind;

// The tests reach inputs by position: 1 is hub.key, 2 is port and 4 is wait, so a field put in
// between would shift them. Since `dims` is on by default, a ticked box stores nothing and an
// unticked one stores false.
const cards::Form lamps{
    .Fields = {{.Key = "hub.addr", .Label = "Address"},
               {.Key = "hub.key", .Label = "Key", .Kind = Kind::Secret},
               {.Key = "port", .Label = "Port", .Kind = Kind::Int},
               {.Key = "gain", .Label = "Gain", .Kind = Kind::Number},
               {.Key = "wait", .Label = "Wait", .Kind = Kind::Duration},
               {.Key = "rooms", .Label = "Rooms", .Kind = Kind::Lines},
               {.Key = "dry", .Label = "Dry run", .Kind = Kind::Bool},
               {.Key = "east", .Label = "Longitude", .Kind = Kind::Coordinate}},
    .Lists = {{.Key = "lamps",
               .Title = "Lamps",
               .Item = "lamp",
               .Fields = {{.Key = "name", .Label = "Name"},
                          {.Key = "watts", .Label = "Watts", .Kind = Kind::Int},
                          {.Key = "dims", .Label = "Dims", .Kind = Kind::Bool, .On = true}}}},
};

// The stored text must parse, as the result is dereferenced unchecked.
std::string applied(std::string_view stored, const http::Form& typed) {
    const auto object = Apply(lamps, *DecodeObject(stored), typed);
    // Parsing and encoding once more drops the indentation, which keeps the expected texts on one
    // line.
    return object ? json::Encode(*json::Parse(EncodeObject(*object))) : object.error().Text();
}

// What a browser posts from a form that nobody has changed.
http::Form posted(const View& view) {
    http::Form form;
    const auto add = [&](const std::vector<Input>& inputs) {
        for (const auto& input : inputs) {
            form.Add(input.Name, input.Checked ? "1" : input.Value);
            // Without this entry, Apply couldn't tell an untouched input from a changed one.
            form.Add(ShownName(input.Name), input.Shown);
        }
    };
    add(view.Inputs);
    // The form has a single list. Its empty last row is posted too, and must not turn into a lamp.
    for (const auto& row : view.Lists[0].Items) {
        add(row.Inputs);
        if (row.Remove) form.Add(row.RemoveName, "1");
    }
    return form;
}

TEST(Form, Apply) {
    // These posts have no "was:" entries, so a missing input counts as emptied: in the second case
    // `dry` and `hub.addr` go, though only `port` was posted.
    const struct {
        const char* name;
        const char* stored;
        http::Form typed;
        // The object, or the message of the first problem. The form's own fields come before its
        // lists, whatever the order of the post, and rows count from 1 in messages: l.lamps.1 is
        // "lamp 2".
        const char* want;
    } cases[] = {
        {"each kind",
         "",
         {{"f.hub.addr", " a "},
          {"f.hub.key", "k"},
          {"f.port", "-80"},
          {"f.gain", "1.50e2"},
          {"f.wait", "1h30m"},
          {"f.rooms", " x \r\n\r\ny"},
          {"f.dry", "1"}},
         R"({"dry":true,"gain":1.50e2,"hub":{"addr":"a","key":"k"},"port":-80,"rooms":["x","y"],"wait":"1h30m"})"},
        {"empty removes, but not a secret or what the form doesn't know",
         R"({"z":1.0,"port":1,"dry":true,"hub":{"addr":"a","key":"k"}})",
         {{"f.port", " "}},
         R"({"hub":{"key":"k"},"z":1.0})"},
        {"removing makes no object", R"({"hub":5})", {}, R"({"hub":5})"},
        {"storing does", R"({"hub":5})", {{"f.hub.addr", "a"}}, R"({"hub":{"addr":"a"}})"},
        {"a member that came twice", R"({"port":1,"port":2})", {{"f.port", "3"}}, R"({"port":3})"},
        {"the first value counts", "null", {{"f.port", "1"}, {"f.port", "2"}}, R"({"port":1})"},
        {"a box alone adds no row", "", {{"l.lamps.0.dims", "1"}}, "{}"},
        {"rows removed, kept and added",
         R"({"lamps":[{"name":"a"},{"name":"b","id":7}]})",
         {{"l.lamps.0.-remove", "1"},
          {"l.lamps.1.name", "B"},
          {"l.lamps.1.dims", "1"},
          {"l.lamps.2.name", "c"}},
         R"({"lamps":[{"id":7,"name":"B"},{"dims":false,"name":"c"}]})"},
        {"the last row removed", R"({"lamps":[3]})", {{"l.lamps.0.-remove", "1"}}, "{}"},
        {"a row's problem",
         R"({"lamps":[{}]})",
         {{"l.lamps.1.watts", "12.5"}},
         R"(lamp 2: Watts: "12.5" isn't a whole number)"},
        {"the first problem",
         "",
         {{"l.lamps.0.watts", "x"}, {"f.wait", "30"}},
         R"(Wait: "30" isn't a duration such as 30m or 1h30m)"},
        {"beyond 64 bits",
         "",
         {{"f.port", "9223372036854775808"}},
         R"(Port: "9223372036854775808" isn't a whole number)"},
    };
    for (const auto& c : cases) EXPECT_EQ(applied(c.stored, c.typed), c.want) << c.name;
}

TEST(Form, RefusesNumbersThatJsonCannotHold) {
    // 1e999 is well-formed JSON, but beyond the range of a double.
    for (const char* text : {".5", "+5", "007", "5.", "NaN", "Inf", "0x10", "1e999", "1,200"}) {
        EXPECT_EQ(applied("", {{"f.gain", text}}), Format("Gain: \"{}\" isn't a number", text));
        EXPECT_EQ(applied("", {{"f.port", text}}),
                  Format("Port: \"{}\" isn't a whole number", text));
    }
}

TEST(Form, SavingItUnchangedChangesNothing) {
    // Compact and sorted, because the result must equal it to the letter. 9007199254740993 is 2^53
    // + 1, which a double can't hold, and 0.10 would lose its last zero if it were parsed and
    // printed.
    const char* stored =
        R"({"dry":true,"gain":0.10,"hub":{"addr":"a","key":"k"},"lamps":[{"dims":false,"name":"a"},)"
        R"({"name":"b","watts":9007199254740993}],"rooms":["x","y"]})";
    const auto view = Show(lamps, *DecodeObject(stored));
    EXPECT_EQ(applied(stored, posted(view)), stored);
    // The page learns only that a key exists. Its input is posted empty, and the key still stays.
    EXPECT_TRUE(view.Inputs[1].Saved);
    EXPECT_EQ(view.Inputs[1].Value, "");
}

TEST(Form, TakesACommaForACoordinatesPoint) {
    EXPECT_EQ(applied("", {{"f.east", "-115,1372"}}), R"({"east":-115.1372})");
    // A single comma is read as the point; with two, the message quotes the text as typed. Other
    // numbers take no comma: the test above refuses "1,200" for `gain`.
    EXPECT_EQ(applied("", {{"f.east", "1,5,0"}}), R"(Longitude: "1,5,0" isn't a number)");
}

TEST(Form, SavingItMendsNumbersAndBoxesThatAreTexts) {
    // Nothing is edited here, yet the object changes: the text "80" becomes the number 80, and
    // "yes" doesn't count as a ticked box, so `dry` goes.
    const auto save = [](const char* stored) {
        return applied(stored, posted(Show(lamps, *DecodeObject(stored))));
    };
    EXPECT_EQ(save(R"({"dry":"yes","lamps":[{"name":"a","watts":"12"}],"port":"80"})"),
              R"({"lamps":[{"name":"a","watts":12}],"port":80})");
    EXPECT_EQ(save(R"({"port":"eighty"})"), R"(Port: "eighty" isn't a whole number)");
}

TEST(Form, AppliesOnlyWhatThePersonChanged) {
    const char* shown = R"({"lamps":[{"name":"a"},{"name":"b"}],"port":1,"rooms":["x","y"]})";
    // Someone else has removed a lamp and changed `port` and `rooms` since the page was opened.
    const char* now = R"({"lamps":[{"name":"b"}],"port":2,"rooms":["z"]})";
    auto view = Show(lamps, *DecodeObject(shown));
    view.Inputs[4].Value = "30m";
    // Only `wait` differs from what was shown. The list has fewer rows than the page, but that
    // does no harm while its rows are untouched.
    EXPECT_EQ(applied(now, posted(view)),
              R"({"lamps":[{"name":"b"}],"port":2,"rooms":["z"],"wait":"30m"})");

    // Now the person has edited the second row, which the stored list no longer has.
    view.Lists[0].Items[1].Inputs[0].Value = "B";
    EXPECT_EQ(applied(now, posted(view)), "Lamps: " + Error(ErrOutdated).Text());
    // The new view has the current rows, so the edit to the lost row is dropped while `wait`
    // survives. Posting it again succeeds.
    const auto again = ShowTyped(lamps, *DecodeObject(now), posted(view));
    EXPECT_EQ(again.Inputs[4].Value, "30m");
    EXPECT_EQ(applied(now, posted(again)),
              R"({"lamps":[{"name":"b"}],"port":2,"rooms":["z"],"wait":"30m"})");
}

TEST(Form, AfterARefusalTheRowsStillMeetTheirObjects) {
    // The form doesn't know `id`, so it shows which stored object a row was matched with.
    const char* stored = R"({"lamps":[{"id":1,"name":"a"},{"id":2,"name":"b"}]})";
    const http::Form typed{{"f.hub.key", "new key"},   {"f.port", "eighty"},
                           {"l.lamps.0.-remove", "1"}, {"l.lamps.1.name", "b"},
                           {"l.lamps.1.dims", "1"},    {"l.lamps.2.name", "c"}};
    auto view = ShowTyped(lamps, *DecodeObject(stored), typed);
    // A typed secret isn't sent back to the page, so it has to be typed again: the last result has
    // no `hub`.
    EXPECT_EQ(view.Inputs[1].Value, "");
    EXPECT_EQ(view.Inputs[2].Value, "eighty");
    EXPECT_EQ(view.Inputs[2].Problem, R"("eighty" isn't a whole number)");

    view.Inputs[2].Value = "80";
    // Row 0 was still in the view with its box ticked. Had it been left out, row 1 would have
    // become row 0 and met the object with id 1.
    EXPECT_EQ(applied(stored, posted(view)),
              R"({"lamps":[{"id":2,"name":"b"},{"dims":false,"name":"c"}],"port":80})");
}

}  // namespace
}  // namespace tarnwel::form
