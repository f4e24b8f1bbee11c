#include "internal/driver/unsaved.h"

#include <gtest/gtest.h>

#include "internal/accounts/accounts.h"

namespace tarnwel::driver {
namespace {

TEST(Unsaved, TriesTheNewestUntilTheDiskIsNoLongerToBlame) {
    Unsaved unsaved;
    std::string tried;
    Result<void> outcome = Error("the disk is full", accounts::ErrUnsaved);
    const auto save = [&](char name) {
        return [&, name] {
            tried += name;
            return outcome;
        };
    };
    unsaved.Put("lamp", [&] {
        unsaved.Put("lamp", save('b'));
        return save('a')();
    });
    unsaved.Flush();
    unsaved.Flush();
    outcome = Error("the account is gone");
    unsaved.Flush();
    unsaved.Flush();
    EXPECT_EQ(tried, "abb");
}

}  // namespace
}  // namespace tarnwel::driver
