#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/result.h"

namespace tarnwel::process {

// The running program's file, also where it was replaced since the start (an update): then the path
// names the new one.
Result<std::string> OwnPath();
std::string WithoutDeletedMark(std::string path);  // which the system adds then

// Goes on as another program in the same process, with this environment; `arguments` begin with the
// program's name. Returns only when it failed.
Error Become(const std::string& path, const std::vector<std::string>& arguments);

// Calls a function at each interrupt and terminate signal, on a thread of its own, instead of
// ending the program; offer it to the inbox there. One at a time. Afterwards the signals end the
// program again.
class StopSignals {
public:
    explicit StopSignals(std::function<void()> caught);
    ~StopSignals();

private:
    struct catcher;
    std::unique_ptr<catcher> own;
};

inline constexpr int StandardOutput = 1;
inline constexpr int StandardError = 2;

// Puts /dev/null in the place of standard streams that the program was started without. Otherwise
// the next file it opens would be taken for one, and get the log. To be called first, by main.
void FillStandardStreams();

// Writing to a peer that left is an error, no signal. To be called once, by main.
void IgnoreBrokenPipes();

// Makes room for more open files than the usual 1024, as far as the system allows: every connection
// takes two or three, also one of a stranger. To be called once, by main.
void AllowManyFiles();

// From now on a crash writes why and where (the addresses of the calls) to standard error and to
// this descriptor too; -1 for none. A copy of it is kept.
Result<void> ReportCrashes(int descriptor = -1);

uint32_t EffectiveUser();         // 0 is the superuser
bool IsTerminal(int descriptor);  // rather than a file or a pipe

struct Usage {
    uint64_t Memory = 0;   // octets held from the system
    Duration Processor{};  // user and system time since the start
    int Processors = 1;    // that it may use
};
Result<Usage> OwnUsage();

}  // namespace tarnwel::process
