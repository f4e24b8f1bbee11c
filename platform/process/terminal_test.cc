/*
 * Plays a person at a pseudo-terminal against the code that reads passwords. One end is the
 * person's, the other is the program's terminal, whose echo flag the tests look at directly. Ask
 * runs the person on a second thread, because the question blocks until the answer comes.
 */
#include "platform/process/terminal.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <termios.h>
#include <unistd.h>

#include <csignal>

#include "base/thread.h"
#include "platform/system/descriptor.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"

namespace tarnwel::process {
namespace {

struct TerminalTest : testing::Test {
    TerminalTest() {
        int ends[2] = {-1, -1};
        EXPECT_EQ(openpty(&ends[0], &ends[1], nullptr, nullptr, nullptr), 0);
        Person = system::Descriptor(ends[0]);
        Program = system::Descriptor(ends[1]);
    }

    bool Echoes() const {
        termios now{};
        tcgetattr(Program.Number(), &now);
        return (now.c_lflag & ECHO) != 0;
    }

    // Asks for a password, and calls `meanwhile` while the program waits for it.
    Result<std::string> Ask(const std::function<void()>& meanwhile) {
        // The answer waits until the echo is off; typed earlier, it would be shown.
        const Thread person("person", [&] {
            EXPECT_TRUE(kit::Eventually([&] { return !Echoes(); }));
            meanwhile();
        });
        return Terminal(Program.Number(), Program.Number()).ReadPassword(Life, "Password: ");
    }

    kit::FakeClock Clock;
    Scope Life{Context::Root(Clock)};
    system::Descriptor Person;
    system::Descriptor Program;
};

TEST_F(TerminalTest, APasswordIsNotShown) {
    const auto line = Ask([&] { EXPECT_EQ(write(Person.Number(), "open sesame\n", 12), 12); });
    EXPECT_EQ(line.value(), "open sesame");
    EXPECT_TRUE(Echoes());
    std::string shown;
    // Stops at the line end, since another read would block. The terminal puts a carriage return
    // before the printed line break.
    for (char c = 0; c != '\n' && read(Person.Number(), &c, 1) == 1;) shown += c;
    EXPECT_EQ(shown, "Password: \r\n");
}

TEST_F(TerminalTest, ALineThatTheTerminalCutIsRefused) {
    // With its line end, the first line has 4095 octets, just below the limit of 4096. Of the
    // second, the terminal keeps 4095 characters and the line end, which reaches the limit.
    for (const size_t length : {4094, 4096}) {
        const auto typed = std::string(length, 'x') + '\n';
        const auto line = Ask([&] {
            EXPECT_EQ(write(Person.Number(), typed.data(), typed.size()), std::ssize(typed));
        });
        EXPECT_EQ(line ? "whole" : line.error().Text(), length == 4094 ? "whole" : ErrLineCut.Text);
    }
}

TEST_F(TerminalTest, TheEchoComesBackOnEveryWayOut) {
    // The child that dies here shares the terminal, so the parent can see whether the echo came
    // back.
    EXPECT_EXIT(static_cast<void>(Ask([] { raise(SIGTERM); })), testing::KilledBySignal(SIGTERM),
                "");
    EXPECT_TRUE(Echoes());
    EXPECT_TRUE(Is(Ask([&] { Life.Cancel(); }).error(), ErrCancelled));
    EXPECT_TRUE(Echoes());
}

TEST_F(TerminalTest, OnePipeAnswersSeveralPrompts) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const system::Descriptor input(ends[0]);
    // The writing end closes at once, so the input ends after 123456. An empty line is an answer
    // for ReadSecretLine but not for ReadPassword; at the end of the input, ReadSecretLine fails
    // too.
    EXPECT_EQ(write(system::Descriptor(ends[1]).Number(), "secret\r\n\n\n123456", 16), 16);
    Terminal terminal(input.Number(), Program.Number());
    EXPECT_EQ(terminal.ReadPassword(Life, "").value(), "secret");
    EXPECT_EQ(terminal.ReadSecretLine(Life, "").value(), "");
    EXPECT_EQ(terminal.ReadPassword(Life, "").error().Text(), "no password given");
    EXPECT_EQ(terminal.ReadLine(Life, "").value(), "123456");
    EXPECT_EQ(terminal.ReadSecretLine(Life, "").error().Text(), "no password given");
}

}  // namespace
}  // namespace tarnwel::process
