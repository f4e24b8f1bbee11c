/*
 * Times one sweep of a network and counts this process's threads once, from a timer, while the
 * sweep runs.
 */
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <iterator>

#include "base/text.h"
#include "platform/net/sweep.h"

using namespace tarnwel;

// sweeper: sweeps 10.9.0.0/22. Prints the duration and the highest number of threads.
int main() {
    SystemClock clock;
    const auto context = Context::Root(clock);
    const std::vector own{net::Prefix{*net::Address::Parse("10.9.0.0"), 22}};
    const auto hosts = net::OtherHosts(own);

    // Atomic, since the timer's callback writes it while main is busy sweeping.
    std::atomic<ptrdiff_t> threads = 0;
    Timer halfway(clock, [&] {
        threads = std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
    });
    // If the sweep took less than three seconds, the count would still be 0.
    halfway.Set(std::chrono::seconds(3));
    const auto start = clock.Now().Mono;
    if (!net::Sweep(context, hosts, 9000)) return 1;
    const std::chrono::duration<double> took = clock.Now().Mono - start;
    std::puts(Format("{} silent addresses: {:.2f} s, {} threads with the clock's", hosts.size(),
                     took.count(), threads.load())
                  .c_str());
}
