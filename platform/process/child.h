#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/stream.h"

namespace tarnwel::process {

// How a program ended, unless it was status 0: "exit status 1", "signal: killed".
struct ExitFailure : ErrorFields {
    explicit ExitFailure(int status, int signal) : Status(status), Signal(signal) {}
    int Status;  // -1 when a signal ended it
    int Signal;  // 0 when it ended by itself
};

enum class Feed { Nothing, Pipe, Own };  // Own: this program's own stream

struct Command {
    std::string Program;                 // looked up on the search path unless it has a slash
    std::vector<std::string> Arguments;  // without the program's name
    Feed Input = Feed::Nothing;
    Feed Output = Feed::Nothing;
    Feed Errors = Feed::Nothing;
};

// A program that runs beside this one, started without a shell. It inherits only its three streams,
// and has the default signal handling, not ours.
//
// When the context ends, it is killed with all processes that it started. The destructor also kills
// it, and waits for its end.
class Child {
public:
    static Result<std::unique_ptr<Child>> Start(const Context& context, const Command& command);
    virtual ~Child() = default;

    // The pipes, where the command asked for them. Close the input to signal its end to the
    // program. One thread may write, another read, a third read the errors.
    virtual Stream& Input() = 0;
    virtual Stream& Output() = 0;
    virtual Stream& Errors() = 0;

    virtual void Kill() = 0;
    // How it ended: success for status 0, else an error with ExitFailure. Can be called again.
    virtual Result<void> Wait(const Context& context) = 0;
};

struct Finished {
    std::string Output;
    std::string Errors;
};

// Runs a program to its end and returns what it printed, at most `max` octets of each stream. The
// text of a failure ends with the last line of its error output: "exit status 1: no such unit".
Result<Finished> Run(const Context& context, const std::string& program,
                     const std::vector<std::string>& arguments, size_t max = size_t{1} << 20);

// Starts a program that runs on by itself; its end is not reported.
Result<void> StartDetached(const std::string& program, const std::vector<std::string>& arguments);

// The path of a program on the search path; system::ErrNotFound.
Result<std::string> Find(const std::string& program);

}  // namespace tarnwel::process
