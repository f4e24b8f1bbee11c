#include "platform/process/terminal.h"

#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "platform/files/open.h"
#include "platform/system/descriptor.h"
#include "platform/system/error.h"

namespace tarnwel::process {

namespace {

constexpr size_t maxTypedLine = 4096;  // with its line end: the system drops the rest (termios(3))

constexpr int endsOrStops[] = {SIGINT, SIGTERM, SIGHUP, SIGQUIT, SIGTSTP};

// For the signal handler, which takes no arguments.
struct {
    int Terminal;
    termios Earlier;
    termios Silent;
    struct sigaction Actions[NSIG];
} saved;

// Turns the echo on, and lets the signal have its usual effect.
void passOn(int signal) {
    const int before = errno;
    struct sigaction own {};
    tcsetattr(saved.Terminal, TCSAFLUSH, &saved.Earlier);
    sigaction(signal, &saved.Actions[signal], &own);
    raise(signal);
    if (signal == SIGTSTP) {  // the program was continued, and the secret is not typed yet
        sigaction(signal, &own, nullptr);
        tcsetattr(saved.Terminal, TCSAFLUSH, &saved.Silent);
    }
    errno = before;
}

// Keeps a terminal's echo off while it lives. Only one at a time.
class echoOff {
public:
    echoOff(int terminal, const termios& earlier) {
        saved.Terminal = terminal;
        saved.Earlier = saved.Silent = earlier;
        saved.Silent.c_lflag &= ~static_cast<tcflag_t>(ECHO);
        struct sigaction action {};
        action.sa_handler = passOn;
        action.sa_flags = SA_NODEFER | SA_RESTART;
        for (const int signal : endsOrStops) {
            sigaction(signal, nullptr, &saved.Actions[signal]);
            if (saved.Actions[signal].sa_handler != SIG_IGN) sigaction(signal, &action, nullptr);
        }
        tcsetattr(terminal, TCSANOW, &saved.Silent);
    }
    ~echoOff() {
        tcsetattr(saved.Terminal, TCSANOW, &saved.Earlier);
        for (const int signal : endsOrStops) sigaction(signal, &saved.Actions[signal], nullptr);
    }
    echoOff(const echoOff&) = delete;
    echoOff& operator=(const echoOff&) = delete;
};

// Other programs share the input, so we can't make it non-blocking.
Result<void> awaitInput(const Context& context, int input) {
    pollfd asked{input, POLLIN, 0};
    while (poll(&asked, 1, 0) <= 0) TRY(system::Readiness().ToRead(context, input));
    if (context.Ended()) return context.Cause();
    return {};
}

// Reads octet by octet: what follows the line is for the next reader.
Result<std::string> readLine(const Context& context, int input) {
    std::string line;
    while (!line.ends_with('\n')) {
        TRY(awaitInput(context, input));
        char next = 0;
        const auto got = read(input, &next, 1);
        if (got == 0) break;
        if (got > 0) {
            line += next;
        } else if (errno != EINTR && errno != EAGAIN) {
            return system::Failed("read input", errno);
        }
    }
    if (line.size() >= maxTypedLine && isatty(input) != 0) return ErrLineCut;
    return line;
}

}  // namespace

void Terminal::Print(std::string_view text) {
    if (!files::writeAll(output, "output", AsBytes(text))) lost = true;
}

bool Terminal::IsTerminal() const { return isatty(output) != 0; }

Result<std::string> Terminal::ask(const Context& context, std::string_view prompt, Echo echo) {
    termios settings{};
    if (echo == Echo::On || tcgetattr(input, &settings) != 0) {
        Print(prompt);
        return readLine(context, input);
    }
    const echoOff unseen(input, settings);  // before the prompt, since a script may answer at once
    Print(prompt);
    auto line = readLine(context, input);
    Print("\n");
    return line;
}

}  // namespace tarnwel::process
