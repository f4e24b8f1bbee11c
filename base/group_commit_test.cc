#include "base/group_commit.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

#include "base/thread.h"
#include "base/wait.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

TEST(GroupCommit, WaitingCallersShareTheNextWrite) {
    kit::FakeClock clock;
    const Context root = Context::Root(clock);
    Signal began;
    Signal goOn;
    std::atomic<int> changes = 0;
    std::atomic<int> written = 0;
    std::atomic<int> writes = 0;
    GroupCommit commit([&]() -> Result<void> {
        const int now = changes;
        if (++writes == 1) {
            began.Set();
            TRY(goOn.Wait(root));
            return Error("disk full");  // fails only the callers of this write
        }
        written = now;
        return {};
    });
    Thread first("first", [&] {
        changes++;
        EXPECT_EQ(kit::Show(commit.Run()), "disk full");
    });
    ASSERT_TRUE(began.Wait(root));
    std::atomic<int> gathered = 0;
    std::vector<Thread> others;
    for (int i = 0; i < 8; i++) {
        others.emplace_back("other", [&] {
            const int own = ++changes;
            gathered++;
            EXPECT_EQ(kit::Show(commit.Run()), "ok");
            EXPECT_GE(written, own);
        });
    }
    while (gathered < 8) std::this_thread::yield();
    std::this_thread::sleep_for(20ms);  // most likely all wait by now
    goOn.Set();
    others.clear();
    EXPECT_LE(writes, 4);
}

// Otherwise the first to come back with another change has it written alone, and so does each after
// it.
TEST(GroupCommit, ServedCallersDoNotWaitForTheNextWrite) {
    kit::FakeClock clock;
    const Context root = Context::Root(clock);
    Signal goOn;
    std::atomic<int> served = 0;
    std::atomic<int> heard = 0;
    int changes = 0;
    int writes = 0;
    GroupCommit commit([&]() -> Result<void> {
        if (++writes == 1) TRY(goOn.Wait(root));
        if (writes == 3) {
            const auto patience = std::chrono::steady_clock::now() + 10s;
            while (heard < served && std::chrono::steady_clock::now() < patience) {
                std::this_thread::yield();
            }
            EXPECT_EQ(heard, served);
        }
        if (writes < 3) served = changes;
        return {};
    });
    std::vector<Thread> callers;
    for (int i = 0; i < 9; i++) {
        callers.emplace_back("caller", [&] {
            EXPECT_EQ(kit::Show(commit.Run([&] { changes++; })), "ok");
            heard++;
            EXPECT_EQ(kit::Show(commit.Run()), "ok");
        });
    }
    std::this_thread::sleep_for(20ms);  // most likely all wait by now
    goOn.Set();
}

// A change refers to its caller's variables, so it must not run after its caller has returned.
TEST(GroupCommit, AWriteThatThrowsRepeatsNoChange) {
    kit::FakeClock clock;
    const Context root = Context::Root(clock);
    Signal goOn;
    std::atomic<int> crashes = 0;
    int changes = 0;
    int writes = 0;
    GroupCommit commit([&]() -> Result<void> {
        if (++writes == 1) return goOn.Wait(root);
        if (writes == 2) throw std::runtime_error("no memory");
        return {};
    });
    std::vector<Thread> callers;
    for (int i = 0; i < 9; i++) {
        callers.emplace_back("caller", [&] {
            if (CrashOf([&] { (void)commit.Run([&] { changes++; }); })) crashes++;
        });
    }
    std::this_thread::sleep_for(20ms);  // most likely all wait by now
    goOn.Set();
    callers.clear();
    EXPECT_EQ(crashes, 1);
    EXPECT_EQ(changes, 9);
}

}  // namespace
}  // namespace tarnwel
