#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/result.h"

namespace tarnwel::process {

// The running program's file. If an update has replaced it since the start, the path names the new
// file.
Result<std::string> OwnPath();
std::string WithoutDeletedMark(std::string path);  // the system adds this mark to a replaced file

// Replaces this program by another one in the same process, with this environment. `arguments`
// begin with the program's name. Returns only on failure.
Error Become(const std::string& path, const std::vector<std::string>& arguments);

// Calls a function at each interrupt and terminate signal, on a thread of its own, instead of
// ending the program. The function should only put a message into an inbox. Only one object at a
// time. After its end the signals end the program again.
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

// Opens /dev/null for each standard stream that the program was started without. Otherwise the next
// file that it opens would take such a stream's number, and get the log. Main must call it first.
void FillStandardStreams();

// A write to a peer that left then fails with an error instead of a signal. Main must call it once.
void IgnoreBrokenPipes();

// Allows more open files than the usual 1024, as far as the system permits: every connection takes
// two or three, even a stranger's. Main must call it once.
void AllowManyFiles();

// From now on a crash writes its cause and place (the addresses of the calls) to standard error,
// and to a copy of this descriptor; -1 for none.
Result<void> ReportCrashes(int descriptor = -1);

// The C library keeps freed memory for later, in up to eight heaps for each core. So a single flood
// of connections would cost a small board tens of megabytes for good. This makes all threads share
// two heaps, and returns large blocks to the system when they are freed. Main must call it once,
// before the first thread.
void ConfigureHeap();
// Gives the heaps' free pages back to the system twice a minute, until the context ends.
void KeepHeapTrimmed(const Context& context);

uint32_t EffectiveUser();         // 0 is the superuser
bool IsTerminal(int descriptor);  // rather than a file or a pipe

struct Usage {
    uint64_t Memory = 0;   // octets held from the system
    Duration Processor{};  // user and system time since the start
    int Processors = 1;    // that this program may use
};
Result<Usage> OwnUsage();

// While it lives, a process of the superuser has only the rights of a folder's owner, in all its
// threads. So links that the owner has put into the folder lead only to what he can reach himself.
class AsOwner {
public:
    // Returns null when there are no rights to give up: we aren't the superuser, or the superuser
    // owns the folder.
    static Result<std::unique_ptr<AsOwner>> Of(const std::string& folder);
    ~AsOwner();
    AsOwner(const AsOwner&) = delete;
    AsOwner& operator=(const AsOwner&) = delete;

private:
    AsOwner();

    // The groups from before.
    const uint32_t group;
    std::vector<uint32_t> otherGroups;
};

}  // namespace tarnwel::process
