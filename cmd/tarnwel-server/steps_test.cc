/*
 * Checks the order of starts, work and undos through a log string, and that an undo which throws
 * doesn't stop the ones that come after it.
 */
#include "cmd/tarnwel-server/steps.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

// Three steps and the work; the one named in `failing` fails.
std::string order(const std::string& failing) {
    std::string log;
    const auto begin = [&](const char* name) {
        return step{name, [&log, &failing, name]() -> Result<undo> {
                        if (failing == name) return Error("no " + failing);
                        // A failing step has returned by now, so it leaves neither a "+" nor a "-"
                        // in the log.
                        log += std::string("+") + name;
                        return undo([&log, name] { log += std::string("-") + name; });
                    }};
    };
    // Calling an empty std::function would throw, so runSteps has to skip this undo.
    const step empty{"empty", [] { return undo(); }};
    const auto ended = runSteps(
        {begin("a"), empty, begin("b"), begin("c")},
        [&]() -> Result<void> {
            log += " work ";
            if (failing == "work") return Error("no work");
            return {};
        },
        [](const std::string&) {});
    // runSteps has returned here, so the undos are already in the log.
    return log + " " + kit::Show(ended);
}

TEST(Steps, EndInReverse) {
    EXPECT_EQ(order(""), "+a+b+c work -c-b-a ok");
    EXPECT_EQ(order("work"), "+a+b+c work -c-b-a no work");
    // c never began, so the work is skipped and only b and a are undone.
    EXPECT_EQ(order("c"), "+a+b-b-a no c");
    EXPECT_EQ(order("a"), " no a");
}

TEST(Steps, EndAllThoughOneFails) {
    kit::Log log;
    const auto logf = log.Print();
    const std::vector<step> steps = {
        {"first", [&] { return undo([&] { logf("first ended"); }); }},
        {"second", [] { return undo([] { throw std::runtime_error("oops"); }); }}};
    EXPECT_TRUE(runSteps(
        steps, [] { return Result<void>(); }, logf));
    EXPECT_EQ(log.Text(), "second: crashed: oops\nfirst ended\n");
}

}  // namespace
}  // namespace tarnwel
