/*
 * Tests the store of the page's password, sessions and paired apps against a file in a temporary
 * folder. The fixture opens a store on that file before each test. A test then acts through the
 * store, by writing the file itself, or through Reset and ReadSetupCode, which work on the file
 * without the store. Renaming the folder away makes saving fail, and Reopen acts as a restart, so
 * checks made before and after it tell apart what is in memory and what was saved.
 */
#include "internal/ui/store.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>

#include "base/thread.h"
#include "platform/files/files.h"
#include "tests/kit/eventually.h"
#include "tests/kit/folder.h"

namespace tarnwel::ui {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view password = "correct horse";
// The moment at which the fixed token in the first test ends, so changing it breaks that test.
const WallTime now = FromUnix(1792266108);

struct PageStore : testing::Test {
    const kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    const std::string Path = Folder / "state/ui.json";
    std::unique_ptr<ui::Store> Store;

    void SetUp() override {
        ASSERT_TRUE(files::MakeFolders(Folder / "state"));
        Reopen();
    }
    // One iteration keeps hashing quick. The new store is opened before the old one is destroyed,
    // so for a moment both use the same file.
    void Reopen() { Store = ui::Store::Open(Path, 1).value(); }

    // While its folder is away the file can't be written.
    void BreakDisk() { ASSERT_TRUE(files::Rename(Folder / "state", Folder / "away")); }
    // Brings back the file as it was before the break, so whatever changed in memory since then
    // still has to be saved by a later call.
    void MendDisk() { ASSERT_TRUE(files::Rename(Folder / "away", Folder / "state")); }

    // The names in the store's order, oldest first. With names of one letter, the string shows
    // both who is left and in which order.
    std::string Names() {
        std::string names;
        for (const auto& sender : Store->Senders()) names += sender.Name;
        return names;
    }
};

// The hash is the second example of RFC 7914, section 11; the token was made with Python's hmac.
TEST_F(PageStore, ReadsAFileThatItDidNotWrite) {
    // The file lists no paired apps and has an additional member, "later". If either made it count
    // as damaged, Open would begin anew and the password below wouldn't pass.
    Folder.Write(
        "state/ui.json",
        R"({"hash":"TdzY9guYviGDDO5e8icB+WQaRBjQTAQUrv8Ih2s0q1Y=","salt":"TmFDbA==","iterations":80000,
        "key":"AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8=","later":1})");
    EXPECT_TRUE(Store->CheckPassword("Password"));
    EXPECT_FALSE(Store->CheckPassword("password"));
    // Once there is a password there is no setup code, and an empty entry must not count as equal
    // to that.
    EXPECT_FALSE(Store->CheckSetupCode(""));

    const auto* token =
        "AAAAAGrTz3wAAAAAAAAAAAAAAAAAAAAA.bbccgzuGeUtBhl687Jx_u3zJ93JPecprpwdhv0XkWbU";
    // The end itself is excluded: the token passes one second before it and fails at it.
    EXPECT_TRUE(Store->ValidSession(token, now - 1s));
    EXPECT_FALSE(Store->ValidSession(token, now));
}

TEST_F(PageStore, KeepsItsCodeOverARestartAndBeginsAnewWithADamagedFile) {
    const auto code = ReadSetupCode(Path).value();
    // Three groups of four characters, without I, L, O, U, 0 and 1.
    EXPECT_THAT(FormatCode(code),
                testing::MatchesRegex("[A-HJKMNP-TV-Z2-9]{4}(-[A-HJKMNP-TV-Z2-9]{4}){2}"));
    Reopen();
    EXPECT_TRUE(Store->CheckSetupCode(code));
    ASSERT_TRUE(Store->SetPassword(password));

    Folder.Write("state/ui.json", "{");
    EXPECT_TRUE(Store->CheckPassword(password)) << "while it runs, it keeps what it has";
    Reopen();
    EXPECT_TRUE(Store->NeedsPassword());
    EXPECT_FALSE(Store->CheckSetupCode(code));
}

TEST_F(PageStore, RefusesASessionThatWasTamperedWith) {
    const auto token = Store->NewSession(now);
    // Sessions last SessionLifetime, an hour: second 3599 is still inside, second 3600 is not.
    EXPECT_TRUE(Store->ValidSession(token, now + 3599s));
    EXPECT_FALSE(Store->ValidSession(token, now + 3600s));

    const auto dot = token.find('.');
    // Joins the first part of a token made a day later to the signature of the earlier one. Its
    // end would be 25 hours after `now`, so the time alone doesn't rule it out; the signature has
    // to.
    const auto later = Store->NewSession(now + 24h).substr(0, dot) + token.substr(dot);
    // The others lack the dot, the whole signature or all but four characters of it, have a second
    // dot, or are empty.
    for (const auto& forged : {later, token.substr(0, dot), token.substr(0, dot + 1),
                               token.substr(0, dot + 5), token + ".", std::string()}) {
        EXPECT_FALSE(Store->ValidSession(forged, now)) << forged;
    }
}

TEST_F(PageStore, EndsSessionsAndPairingsWhenItShould) {
    const struct {
        const char* name;
        std::function<bool()> act;
        bool keepsApps;
    } cases[] = {
        {"sign out", [&] { return Store->SignOutEverywhere().has_value(); }, true},
        {"new password", [&] { return Store->SetPassword(password).has_value(); }, false},
        {"reset from outside", [&] { return Reset(Path).has_value(); }, false},
    };
    // Set once before all cases, because none of them may undo it.
    ASSERT_TRUE(Store->SetWizardDone());
    for (const auto& c : cases) {
        const auto session = Store->NewSession(now);
        // The phone of the sign-out case is still paired when the next case begins; adding the
        // same name replaces it.
        const auto token = Store->AddSender("phone", now)->Token;
        ASSERT_TRUE(c.act());
        // The first run asks the store that was running during the act, the second one a store
        // that read the file afresh.
        for (int run = 0; run < 2; run++, Reopen()) {
            EXPECT_FALSE(Store->ValidSession(session, now)) << c.name;
            EXPECT_EQ(Store->SenderFor(token).has_value(), c.keepsApps) << c.name;
            EXPECT_TRUE(Store->WizardDone()) << c.name;
        }
    }
    // This relies on the reset being the last case: the one before it sets a password, which the
    // reset must clear.
    EXPECT_TRUE(Store->NeedsPassword());
}

TEST_F(PageStore, KeepsTheNewestEightAppsAndNoneOfTheirTokens) {
    const auto first = Store->AddSender("b", now)->Token;
    std::string last;
    // With "b" and seven more the list is full at eight. The second "b" replaces the first and
    // moves to the end, so nobody else has to go, but the first token stops working.
    for (const char name : std::string_view("acdefghb"))
        last = Store->AddSender({name}, now)->Token;
    EXPECT_EQ(Names(), "acdefghb");
    EXPECT_FALSE(Store->SenderFor(first));
    EXPECT_EQ(Folder.Read("state/ui.json").find(last), std::string::npos);

    // The ninth app pushes out "a", the oldest. Forgetting "b" through its token's ID then leaves
    // "cdefghi".
    ASSERT_TRUE(Store->AddSender("i", now));
    EXPECT_EQ(Store->ForgetSender(Store->SenderFor(last)->ID), true);
    EXPECT_EQ(Store->ForgetSender("nobody"), false);
    Reopen();
    EXPECT_EQ(Names(), "cdefghi");
}

TEST_F(PageStore, ShuttingOutWorksWithoutADiskAndIsSavedLater) {
    const auto session = Store->NewSession(now);
    const auto phone = Store->AddSender("a", now).value();
    BreakDisk();
    // Letting an app in needs a successful save, so "b" must not show up below. The two calls
    // after it shut somebody out and so take effect at once, with ErrNotSaved.
    EXPECT_FALSE(Store->AddSender("b", now));
    EXPECT_TRUE(Is(Store->ForgetSender(phone.Sender.ID).error(), ErrNotSaved));
    EXPECT_TRUE(Is(Store->SignOutEverywhere().error(), ErrNotSaved));
    MendDisk();

    // The calls of the first run also have to save what is outstanding, because Reopen then drops
    // the memory.
    for (int run = 0; run < 2; run++, Reopen()) {
        EXPECT_FALSE(Store->ValidSession(session, now));
        EXPECT_EQ(Names(), "");
    }
}

TEST_F(PageStore, OpensWithoutADiskAndIsSavedLater) {
    ASSERT_TRUE(files::Remove(Path));
    BreakDisk();
    Reopen();
    MendDisk();
    // This call saves the new file. It must come first, because the next line reads the code from
    // the file before it asks the store.
    EXPECT_TRUE(Store->NeedsPassword());
    EXPECT_TRUE(Store->CheckSetupCode(ReadSetupCode(Path).value()));
}

TEST_F(PageStore, AResetWinsOverAPasswordThatIsNotSavedYet) {
    ASSERT_TRUE(Store->SetPassword("the old password"));
    BreakDisk();
    EXPECT_TRUE(Is(Store->SetPassword(password).error(), ErrNotSaved));
    EXPECT_TRUE(Store->CheckPassword(password));
    Folder.Write("away/ui.json", "");  // as in the middle of a reset
    MendDisk();
    // The file has changed since the failed save, so this call must not write the unsaved password
    // over it, though that password still holds in memory.
    EXPECT_TRUE(Store->CheckPassword(password));
    EXPECT_EQ(Folder.Read("state/ui.json"), "");

    const auto code = Reset(Path).value();
    // The finished reset replaces the unsaved password, and the running store takes over its code.
    EXPECT_TRUE(Store->CheckSetupCode(code));
    EXPECT_EQ(ReadSetupCode(Path), code);
}

TEST_F(PageStore, AChangeOfThePasswordDoesNotUndoAResetThatOvertookIt) {
    const auto session = Store->NewSession(now);
    ASSERT_TRUE(Reset(Path));
    // The reset ended the session, which ChangePassword notices once the hash is ready. It then
    // stores nothing, so the page still needs a password.
    EXPECT_TRUE(Is(Store->ChangePassword(password, session).error(), ErrSignedOut));
    EXPECT_TRUE(Store->NeedsPassword());
}

// Otherwise somebody who knows the old password could get in by trying it all the time.
TEST_F(PageStore, APasswordThatEndsWhileItIsCheckedDoesNotPass) {
    // The full number of iterations makes each check slow enough for the reset to fall into the
    // middle of one.
    Store = ui::Store::Open(Path, PasswordIterations).value();
    ASSERT_TRUE(Store->SetPassword(password));
    std::atomic<int> passed = 0;
    int beforeReset = 0;
    {
        const Thread asking("asking", [&] {
            while (Store->CheckPassword(password)) passed++;
        });
        EXPECT_TRUE(kit::Eventually([&] { return passed > 0; }));
        EXPECT_TRUE(Reset(Path));
        // Read only after Reset has returned: checks that passed until then are allowed, but the
        // one under way must fail, which also ends the thread's loop.
        beforeReset = passed;
    }
    EXPECT_EQ(passed, beforeReset);
}

}  // namespace
}  // namespace tarnwel::ui
