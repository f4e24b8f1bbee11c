#include <gtest/gtest.h>

#include "base/text.h"
#include "base/wait.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

constexpr ErrorKind ErrOne{"lamp: one"};
constexpr ErrorKind ErrTwo{"lamp: two"};

Result<int> half(int value) {
    if (value % 2 != 0) return Error(Format("{} is odd", value), ErrOne);
    return value / 2;
}

Result<std::string> quarter(int value) {
    TRY(const auto once, half(value));
    TRY(half(once));
    return Format("{}", once / 2);
}

TEST(Error, IdentitySurvivesWraps) {
    const auto failed = quarter(6);
    ASSERT_FALSE(failed);
    const Error both("saving: " + failed.error().Text(), Wrap("left", failed.error()), ErrTwo);
    EXPECT_EQ(both.Text(), "saving: 3 is odd");
    EXPECT_TRUE(Is(both, ErrOne));
    EXPECT_TRUE(Is(both, ErrTwo));
    EXPECT_FALSE(Is(both, ErrClosed));
    EXPECT_EQ(kit::Show(quarter(8)), "2");
}

TEST(Context, DeadlineEndsWaitsOfAllBelow) {
    kit::FakeClock clock;
    const Context root = Context::Root(clock);
    const Scope outer(root, 10s);
    const Scope inner(outer, 30s, Error("lamp: no answer"));
    Queue<int> queue(1);
    std::thread mover([&] { clock.Advance(10s); });
    const auto value = queue.Pop(inner);
    mover.join();
    ASSERT_FALSE(value);
    EXPECT_TRUE(Is(value.error(), ErrTimeout));
    EXPECT_FALSE(root.Ended());
}

}  // namespace
}  // namespace tarnwel
