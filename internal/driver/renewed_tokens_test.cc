#include "internal/driver/renewed_tokens.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"

namespace tarnwel::driver {
namespace {

struct SavedTokens : testing::Test {
    void Write(const json::Value& token, const char* mistake = "") {
        folder.Write("accounts.json",
                     Format(R"({{"lamp":[{{"token":{}}}]{}}})", json::Encode(token), mistake));
    }
    std::string Saved() const {
        return json::Encode(
            home.File.Load().value().Get<json::Value>("lamp").value().at(0)["token"]);
    }

    SystemClock clock;
    kit::TemporaryFolder folder{kit::TemporaryFolder::Place::Memory};
    kit::Log log;
    const World home{
        .Dir = folder.Path(), .File = {folder.Path(), clock}, .NewClient = {}, .Logf = log.Print()};
};

TEST_F(SavedTokens, AreSavedOnceTheFileIsRepairedEvenAfterARestart) {
    const auto text = [](const char* token) { return json::Value(token); };
    const auto record = [](const char* token) {
        return json::Value::Object({{"access", ""}, {"refresh", token}});
    };
    const struct {
        const char* name;
        std::function<json::Value(const char*)> form;
        std::function<json::Value(const char*)> renewed;
        const char* mended;
        const char* want;
    } cases[] = {
        {"mended", text, text, "r0", "r2"},
        {"signed in anew meanwhile", text, text, "newer", "newer"},
        {"in a record", record, record, "r0", "r2"},
        {"in a record, as earlier versions kept it", record, text, "r0", "r2"},
    };
    for (const auto& [name, form, renewed, mended, want] : cases) {
        for (const bool restart : {false, true}) {
            Write(form("r0"), ",");
            RenewedTokens tokens;
            tokens.Save(home, {"lamp", "r0", renewed("r1")});
            tokens.Save(home, {"lamp", "r1", renewed("r2")});
            EXPECT_FALSE(tokens.Flush(home));

            Write(form(mended));
            if (restart) {
                RenewedTokens().Start(home, clock);
            } else {
                EXPECT_TRUE(tokens.Flush(home));
            }
            EXPECT_EQ(Saved(), json::Encode(form(want))) << name;
            Write(form("r0"));
            RenewedTokens().Start(home, clock);
            EXPECT_EQ(Saved(), json::Encode(form("r0"))) << "nothing waits any more";
        }
    }
}

}  // namespace
}  // namespace tarnwel::driver
