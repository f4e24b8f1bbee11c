#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "platform/process/self.h"
#include "platform/system/error.h"

namespace tarnwel::process {

namespace {

volatile std::sig_atomic_t caught = 0;

// Turns the echo of standard input off while it lives. A signal that would end or stop the program
// comes after the echo is back.
class unseen {
public:
    unseen() : isTerminal(tcgetattr(STDIN_FILENO, &earlier) == 0) {
        if (!isTerminal) return;
        caught = 0;
        struct sigaction note {};
        note.sa_handler = [](int signal) { caught = signal; };  // without SA_RESTART: read returns
        for (size_t i = 0; i < std::size(signals); i++) sigaction(signals[i], &note, &actions[i]);
        termios silent = earlier;
        silent.c_lflag &= ~static_cast<tcflag_t>(ECHO);
        tcsetattr(STDIN_FILENO, TCSAFLUSH, &silent);
    }
    ~unseen() {
        if (!isTerminal) return;
        tcsetattr(STDIN_FILENO, TCSAFLUSH, &earlier);
        for (size_t i = 0; i < std::size(signals); i++) sigaction(signals[i], &actions[i], nullptr);
        if (caught != 0) raise(caught);
    }
    unseen(const unseen&) = delete;
    unseen& operator=(const unseen&) = delete;

    bool IsTerminal() const { return isTerminal; }

private:
    static constexpr int signals[] = {SIGINT, SIGTERM, SIGHUP, SIGQUIT, SIGTSTP};

    termios earlier{};
    const bool isTerminal;
    struct sigaction actions[std::size(signals)]{};
};

Result<std::string> readLine() {
    std::string line;
    while (true) {
        char next = 0;
        const auto got = read(STDIN_FILENO, &next, 1);
        if (got < 0 && errno == EINTR && caught == 0) continue;
        if (got < 0 && caught != 0) return ErrCancelled;
        if (got < 0) return system::Failed("read standard input", errno);
        if (got == 0 && line.empty()) return ErrEnd;
        if (got == 0 || next == '\n') break;
        line += next;
    }
    if (line.ends_with('\r')) line.pop_back();
    return line;
}

}  // namespace

Result<std::string> ReadSecretLine(std::string_view prompt,
                                   const std::function<void(std::string_view)>& print) {
    print(prompt);
    const unseen echo;
    auto line = readLine();
    if (echo.IsTerminal()) print("\n");
    return line;
}

}  // namespace tarnwel::process
