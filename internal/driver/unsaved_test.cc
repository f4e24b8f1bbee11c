#include "internal/driver/unsaved.h"

#include <gtest/gtest.h>

#include "tests/kit/folder.h"
#include "tests/kit/log.h"

namespace tarnwel::driver {
namespace {

struct UnsavedTokens : testing::Test {
    std::string Saved() const {
        return home.File.Load().value().Get<json::Value>("lamp").value().at(0)["token"].Text();
    }

    SystemClock clock;
    kit::TemporaryFolder folder{kit::TemporaryFolder::Place::Memory};
    kit::Log log;
    const World home{
        .Dir = folder.Path(), .File = {folder.Path(), clock}, .NewClient = {}, .Logf = log.Print()};
};

TEST_F(UnsavedTokens, AreSavedOnceTheFileIsRepairedEvenAfterARestart) {
    const struct {
        const char* name;
        const char* mended;
        const char* want;
    } cases[] = {
        {"mended", R"({"lamp":[{"token":"r0"}]})", "r2"},
        {"signed in anew meanwhile", R"({"lamp":[{"token":"newer"}]})", "newer"},
    };
    for (const auto& c : cases) {
        for (const bool restart : {false, true}) {
            folder.Write("accounts.json", R"({"lamp":[{"token":"r0"}],})");
            Unsaved unsaved;
            unsaved.Put({"lamp", "r0", "r1"});
            unsaved.Put({"lamp", "r1", "r2"});
            EXPECT_FALSE(unsaved.Flush(home));

            folder.Write("accounts.json", c.mended);
            if (restart) {
                Unsaved().Start(home, clock);
            } else {
                EXPECT_TRUE(unsaved.Flush(home));
            }
            EXPECT_EQ(Saved(), c.want) << c.name;
            folder.Write("accounts.json", R"({"lamp":[{"token":"r0"}]})");
            Unsaved().Start(home, clock);
            EXPECT_EQ(Saved(), "r0") << "nothing waits any more";
        }
    }
}

}  // namespace
}  // namespace tarnwel::driver
