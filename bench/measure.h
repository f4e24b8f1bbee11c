#pragma once

#include <algorithm>
#include <ctime>
#include <fstream>
#include <functional>
#include <string>

namespace tarnwel::bench {

// Microseconds of processor time of all threads for one call: the lowest of several rounds, since
// other programs use the machine too.
inline double CostOf(int times, const std::function<void()>& call) {
    double min = 1e12;
    for (int round = 0; round < 10; round++) {
        const std::clock_t start = std::clock();
        for (int i = 0; i < times; i++) call();
        min = std::min(min, static_cast<double>(std::clock() - start) / times);
    }
    return min * 1e6 / CLOCKS_PER_SEC;
}

inline size_t Memory(const std::string& name) {  // a line of the kernel's statistics, in octets
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with(name + ":")) return std::stoul(line.substr(name.size() + 1)) * 1024;
    }
    return 0;
}

inline size_t OwnMemory() { return Memory("RssAnon"); }  // used memory that isn't shared with files

}  // namespace tarnwel::bench
