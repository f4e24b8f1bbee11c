// The main function of every test program. First it enters a network of its own, which only has
// loopback. So tests can bind any port and run in parallel, and nothing leaves the machine.

#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

namespace {

constexpr const char* entered = "TARNWEL_TEST_NETWORK";

// Without superuser rights, the program restarts itself through unshare(1), which also maps the
// user.
bool enterNetwork(char** arguments) {
    if (std::getenv(entered) != nullptr) return true;
    if (unshare(CLONE_NEWNET) == 0) return true;
    setenv(entered, "1", 1);
    std::vector<char*> command{const_cast<char*>("unshare"), const_cast<char*>("-rn"),
                               const_cast<char*>("--")};
    command.push_back(const_cast<char*>("/proc/self/exe"));
    char self[4096];
    const auto length = readlink("/proc/self/exe", self, sizeof self - 1);
    if (length > 0) {
        self[length] = '\0';
        command.back() = self;
    }
    for (char** argument = arguments + 1; *argument != nullptr; argument++) {
        command.push_back(*argument);
    }
    command.push_back(nullptr);
    execvp(command[0], command.data());
    return false;
}

bool startLoopback() {
    const int descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request{};
    std::strcpy(request.ifr_name, "lo");
    request.ifr_flags = IFF_UP | IFF_LOOPBACK | IFF_RUNNING | IFF_MULTICAST;
    const bool up = ioctl(descriptor, SIOCSIFFLAGS, &request) == 0;
    close(descriptor);
    return up;
}

}  // namespace

int main(int count, char** arguments) {
    if (!enterNetwork(arguments) || !startLoopback()) {
        std::perror("tests need a network namespace of their own (unshare -rn)");
        return 1;
    }
    std::signal(SIGPIPE, SIG_IGN);  // as the program does
    alarm(240);                     // a test that hangs ends here
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
