#include "internal/driver/world.h"

#include <gtest/gtest.h>

#include <set>

namespace tarnwel::driver {

struct Named {};

namespace {

struct one {};
struct two {};

TEST(Shared, HasOneObjectOfEachType) {
    const Shared shared;
    const auto all = [&] {
        return std::set<std::shared_ptr<void>>{shared.Of<one>(), shared.Of<Named>(),
                                               shared.Of<std::string>(), shared.Of<two>()};
    };
    const auto first = all();
    EXPECT_EQ(first.size(), 4U);
    EXPECT_EQ(all(), first);
}

}  // namespace
}  // namespace tarnwel::driver
