/*
 * Checks that kinds and fields can be found through wraps and through both causes of an error.
 */
#include "base/error.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

constexpr ErrorKind ErrOne{"lamp: one"};
constexpr ErrorKind ErrTwo{"lamp: two"};

struct refusal : ErrorFields {
    explicit refusal(int code) : Code(code) {}
    int Code;
};
struct other : ErrorFields {};

Result<int> half(int value) {
    if (value % 2 != 0) return Error(Format("{} is odd", value), ErrOne);
    return value / 2;
}

Result<std::string> quarter(int value) {
    TRY(const auto once, half(value));
    // 6 passes the first step as 3 and fails here with "3 is odd"; 8 gives 4, passes, and ends as
    // "2".
    TRY(half(once));
    return Format("{}", once / 2);
}

TEST(Error, IdentitySurvivesWraps) {
    const auto failed = quarter(6);
    ASSERT_FALSE(failed);
    // ErrOne lies below the wrap in the first cause, ErrTwo is the second cause.
    const Error both("saving: " + failed.error().Text(), Wrap("left", failed.error()), ErrTwo);
    EXPECT_EQ(both.Text(), "saving: 3 is odd");
    EXPECT_TRUE(Is(both, ErrOne));
    EXPECT_TRUE(Is(both, ErrTwo));
    EXPECT_FALSE(Is(both, ErrClosed));
    EXPECT_EQ(kit::Show(quarter(8)), "2");
}

TEST(Error, FieldsOfTheNearestCause) {
    const Error far("far", std::make_shared<refusal>(1));
    const Error near("near", std::make_shared<refusal>(2), far);
    // The first cause has no fields, so the search goes on to the second and meets code 2 before
    // the 1 below it.
    const Error whole("both", ErrOne, Wrap("asking", near));
    ASSERT_NE(As<refusal>(whole), nullptr);
    EXPECT_EQ(As<refusal>(whole)->Code, 2);
    EXPECT_EQ(As<other>(whole), nullptr);
}

}  // namespace
}  // namespace tarnwel
