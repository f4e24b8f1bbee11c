#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>

#include "base/context.h"
#include "base/log.h"

namespace tarnwel {

// A thread with a name (the system shows its first 15 octets), joined by its owner's destructor.
// Declare it last, so that it stops before what it uses goes away.
class Thread {
public:
    Thread();
    Thread(const std::string& name, std::function<void()> run);
    ~Thread();
    Thread(Thread&&) noexcept;
    Thread& operator=(Thread&&) noexcept;  // joins the thread it had

    bool Joinable() const;
    void Join();
    // Waits until the thread or the context has ended. False if the context ended first; the thread
    // must still be joined.
    bool JoinUntil(const Context& context);

private:
    struct ending;
    std::shared_ptr<ending> end;
    std::thread thread;
};

// A second stack for the calling thread. If its own stack overflows, the crash report runs on this
// one. Every Thread has one.
class SpareStack {
public:
    SpareStack();
    ~SpareStack();
    SpareStack(const SpareStack&) = delete;
    SpareStack& operator=(const SpareStack&) = delete;

private:
    struct stacks;
    const std::unique_ptr<stacks> own;
};

// Runs a function and returns the text of an exception that it throws.
std::optional<std::string> CrashOf(const std::function<void()>& run);

// Runs a function. If it throws, logs "NAME: crashed: …" and returns false.
bool RunCaught(const Logf& logf, const std::string& name, const std::function<void()>& run);

// Sets the stack size of all threads started from now on. To be called once, by main.
void SetThreadStacks(size_t octets);

}  // namespace tarnwel
