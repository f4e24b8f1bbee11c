/*
 * Saves and loads a small record in a temporary folder, and checks that only a missing file gives
 * defaults.
 */
#include "platform/jsonfile/jsonfile.h"

#include <gtest/gtest.h>

#include "tests/kit/folder.h"

namespace tarnwel::jsonfile {
namespace {

struct Lamp {
    int Port = 80;
};
void Describe(json::Fields& fields, Lamp& lamp) { fields("port", lamp.Port); }

TEST(JsonFile, GivesTheDefaultUntilSomethingIsSaved) {
    const kit::TemporaryFolder folder;
    EXPECT_EQ(Load<Lamp>(folder / "lamp.json").value().Port, 80);
    ASSERT_TRUE(Save(folder / "lamp.json", Lamp{443}));
    EXPECT_EQ(folder.Read("lamp.json"), "{\n  \"port\": 443\n}\n");
    EXPECT_EQ(Load<Lamp>(folder / "lamp.json").value().Port, 443);
}

// A program that got the defaults for such a file would overwrite the person's data with them.
TEST(JsonFile, AFileThatIsDamagedOrUnreadableIsNotAMissingOne) {
    const kit::TemporaryFolder folder;
    // The first two texts fail in the parser. The third is valid JSON and fails only when the
    // record is read, because its port is a text.
    for (const char* text : {"", "{\"port\":", R"({"port":"80"})"}) {
        folder.Write("lamp.json", text);
        const auto lamp = Load<Lamp>(folder / "lamp.json");
        ASSERT_FALSE(lamp) << text;
        EXPECT_TRUE(Is(lamp.error(), ErrDamaged));
        EXPECT_TRUE(lamp.error().Text().starts_with(folder / "lamp.json: "));
    }
    // The folder's own path exists but can't be read as a file, so the error must not claim
    // damaged content.
    const auto unreadable = Load<Lamp>(folder.Path());
    ASSERT_FALSE(unreadable);
    EXPECT_FALSE(Is(unreadable.error(), ErrDamaged));
}

}  // namespace
}  // namespace tarnwel::jsonfile
