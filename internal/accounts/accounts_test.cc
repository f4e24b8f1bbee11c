/*
 * Runs accounts::File against hand-written accounts.json texts in a temporary folder and compares
 * what it saves or which error it gives. The last test lets four threads append at once, through
 * copies of one File and through separate ones.
 */
#include "internal/accounts/accounts.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::accounts {
namespace {

struct Accounts : testing::Test {
    SystemClock Clock;
    kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    accounts::File File{Folder.Path(), Clock, {"virtual", "ring"}};

    std::string Saved() const { return json::Encode(*json::Parse(Folder.Read("accounts.json"))); }
};

// Get and Set run inside one Change, so no other writer comes between them. When Get fails, TRY
// hands its error to Change, which then saves nothing.
Result<void> append(const File& file, std::string_view key, int number) {
    return file.Change([&](Lists& lists) -> Result<void> {
        TRY(auto list, lists.Get<int>(key));
        list.push_back(number);
        lists.Set(key, list);
        return {};
    });
}

// Numbers such as 1.50 keep their digits. "Lamp" is no leading key, so it is a list apart from
// "lamp". "RING" and "Ring" both mean "ring", and the later one wins. A null in "ring" fails the
// change although only "lamp" is edited.
TEST_F(Accounts, AChangeLeavesTheOtherListsAsTheyAre) {
    const struct {
        const char* before;
        const char* after;  // or how the failure begins
    } cases[] = {
        {"{}", R"({"lamp":[7]})"},
        {R"({"z":[1.50,{"b":1,"a":2},18446744073709551616],"lamp":[1],"Lamp":"x"})",
         R"({"Lamp":"x","lamp":[1,7],"z":[1.50,{"b":1,"a":2},18446744073709551616]})"},
        {R"({"a":[],"RING":[1],"Ring":[2],"Virtual":[3]})",
         R"({"virtual":[3],"ring":[2],"a":[],"lamp":[7]})"},
        {R"({"ring":[],"virtual":"malformed"})", R"({"virtual":"malformed","lamp":[7]})"},
        {R"({"lamp":{"a":1}})", "accounts.json: lamp: "},
        {R"([{"lamp":[1]}])", "accounts.json: not a JSON object"},
        {"null", "accounts.json: not a JSON object"},
        {R"({"ring":null})", "accounts.json: ring: null instead of a list"},
        {R"({"lamp":[1])", "accounts.json: json: "},
    };
    for (const auto& c : cases) {
        Folder.Write("accounts.json", c.before);
        if (const auto changed = append(File, "lamp", 7)) {
            EXPECT_EQ(Saved(), c.after);
        } else {
            EXPECT_TRUE(changed.error().Text().starts_with(c.after)) << changed.error();
            EXPECT_EQ(Folder.Read("accounts.json"), c.before);
        }
    }
}

TEST_F(Accounts, AnEmptiedListLeavesTheFile) {
    Folder.Write("accounts.json", R"({"lamp":[1,2],"ring":[3]})");
    ASSERT_TRUE(File.Change([](Lists& lists) {
        // Index 2 is past the end of [1,2] and does nothing, 0 leaves [2], and 1 is past the end
        // again.
        for (const size_t index : {2, 0, 1}) lists.Drop("lamp", index);
        EXPECT_EQ(lists.Get<int>("lamp").value(), std::vector{2});
        lists.Drop("lamp", 0);
        lists.Set("ring", std::vector<int>());
        return Result<void>();
    }));
    EXPECT_EQ(Folder.Read("accounts.json"), "{}\n");
}

// Each File object acts as another process: they share only the lock file.
TEST_F(Accounts, WritersAtTheSameTimeLoseNothing) {
    const auto folder = Folder / "new/bridge";
    const accounts::File shared(folder, Clock);
    {
        std::vector<Thread> writers;
        for (const auto& file :
             {shared, shared, accounts::File(folder, Clock), accounts::File(folder, Clock)}) {
            // `file` is captured by value, since the threads can outlast the list that the loop
            // runs over.
            writers.emplace_back("writer", [file] {
                for (int i = 0; i < 25; i++) EXPECT_EQ(kit::Show(append(file, "lamp", i)), "ok");
            });
        }
    }
    // A lost update would leave fewer than 4 * 25 records.
    EXPECT_EQ(shared.Load()->Get<int>("lamp")->size(), 100);
}

}  // namespace
}  // namespace tarnwel::accounts
