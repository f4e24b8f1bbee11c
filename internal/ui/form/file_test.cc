/*
 * Takes a File in a temporary folder through reading, saving and removing. A shared description
 * names two secrets and has a check that refuses lists; the tables write "@" for the marker, which
 * `marked` expands. Each saving case starts from the same stored file and compares either the new
 * content or the failure's text.
 */
#include "internal/ui/form/file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "tests/kit/folder.h"

namespace tarnwel::form {
namespace {

// "@" stands for the marker.
std::string marked(std::string_view text) {
    std::string result;
    for (const char c : text) result += c == '@' ? Marker : std::string_view(&c, 1);
    return result;
}

const cards::ConfigFile description{
    .Name = "lamp.json",
    .Secrets = {"key", "pin"},
    .Check = [](std::string_view content) -> Result<void> {
        if (content.starts_with('[')) return Error("lamp: no list");
        return {};
    },
};

TEST(File, HidesSecrets) {
    // The cases cover an escaped quote and backslash, an empty value that still takes number 1, a
    // number and a longer name that aren't replaced, and a string cut off after a backslash.
    const struct {
        const char* stored;
        const char* want;
    } cases[] = {
        {"{\"key\" :\n \"a\\\"b\\\\\", \"x\": {\"pin\":\"1\"}}",
         "{\"key\" :\n \"@\", \"x\": {\"pin\":\"@\"}}"},
        {R"([{"key":""},{"key":"b"}])", R"([{"key":""},{"key":"@ #2"}])"},
        {R"({"key":5,"monkey":"a","x":"key"})", R"({"key":5,"monkey":"a","x":"key"})"},
        {R"({"key":"cut sho\)", R"({"key":"@)"},
    };
    const kit::TemporaryFolder folder;
    for (const auto& c : cases) {
        folder.Write("lamp.json", c.stored);
        EXPECT_EQ(*File(description, folder.Path()).ReadRedacted(), marked(c.want));
    }
}

TEST(File, SavesOrStaysAsItWas) {
    // The escapes could be written in other ways, so this also shows that a secret is put back as
    // it was spelled, not decoded and encoded again. The pin is the sole one of its name, so its
    // marker has no number.
    const std::string stored = R"({"a":{"key":"\u00e9\/"},"b":{"key":"two"},"pin":"1"})";
    const auto leftOver = marked(R"("@" stands where no secret is saved; type the secret there)");
    // With its two quotes this is exactly MaxFileSize long. One space more is too much, although
    // trimming would remove it.
    const std::string largest = '"' + std::string(MaxFileSize - 2, 'x') + '"';
    const struct {
        const char* name;
        std::string typed;
        std::string want;  // the file, or the failure
    } cases[] = {
        {"untouched", R"({"a":{"key":"@ #1"},"b":{"key":"@ #2"},"pin":"@"})", stored + '\n'},
        {"moved, emptied, replaced", R"({"a":{"key":"@ #2"},"b":{"key":""},"pin":"2"})",
         R"({"a":{"key":"two"},"b":{"key":""},"pin":"2"})"
         "\n"},
        {"line ends", " {\r\n\r}\r\n\n", "{\n\r}\n"},
        {"the largest", largest, largest + '\n'},
        {"too big", largest + ' ', "the file is too big"},
        {"a number that no secret has", R"({"key":"@ #3"})", leftOver},
        {"no number where there are two", R"({"key":"@"})", leftOver},
        {"a marker under another name", R"({"pim":"@"})", leftOver},
        {"two values", "{} {}", "not valid JSON"},
        {"nothing", "", "not valid JSON"},
        {"its own check", "[]", "lamp: no list"},
    };
    const kit::TemporaryFolder folder;
    for (const auto& c : cases) {
        folder.Write("lamp.json", stored);
        const auto saved = File(description, folder.Path()).Save(marked(c.typed));
        EXPECT_EQ(saved ? folder.Read("lamp.json") : saved.error().Text(), c.want) << c.name;
        if (!saved) {
            EXPECT_EQ(folder.Read("lamp.json"), stored) << c.name;
        }
    }
}

TEST(File, IsMadePrivateAndRemoved) {
    const kit::TemporaryFolder folder;
    const File file(description, folder / "bridge");
    EXPECT_EQ(*file.ReadRedacted(), "");
    ASSERT_TRUE(file.Save("{}"));

    const auto path = folder / "bridge/lamp.json";
    // Loosens the rights first, to show that saving over an existing file makes it private again.
    ASSERT_EQ(chmod(path.c_str(), 0644), 0);
    ASSERT_TRUE(file.Save("{}"));
    struct stat status {};
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600U);

    EXPECT_TRUE(file.Remove());
    EXPECT_FALSE(file.Exists());
    EXPECT_TRUE(file.Remove());
}

}  // namespace
}  // namespace tarnwel::form
