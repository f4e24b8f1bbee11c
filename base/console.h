#pragma once

#include <string>
#include <string_view>

#include "base/context.h"
#include "base/result.h"

namespace tarnwel {

inline constexpr ErrorKind ErrNoPassword{"no password given"};
inline constexpr ErrorKind ErrLineCut{
    "a terminal cuts a line off after 4095 characters; put this one into a file, and add <FILE to "
    "the command"};

// How a command talks with the person or script that runs it: process::Terminal in the program,
// kit::FakeConsole in tests. For one thread at a time.
class Console {
public:
    enum class Echo : uint8_t { On, Off };

    virtual ~Console() = default;

    virtual void Print(std::string_view text) = 0;
    virtual bool IsTerminal() const = 0;  // its output, which then may have colours

    // Prints the prompt and returns the next line without its line end. Nothing beyond that is
    // read, so one piped input can answer several prompts. ErrEnd when there is no more input.
    Result<std::string> ReadLine(const Context& context, std::string_view prompt,
                                 Echo echo = Echo::On);
    // The same without echo, and with ErrNoPassword in place of ErrEnd.
    Result<std::string> ReadSecretLine(const Context& context, std::string_view prompt);
    // The same, but an empty line is ErrNoPassword too.
    Result<std::string> ReadPassword(const Context& context, std::string_view prompt);

private:
    // Prints the prompt, and reads up to and with a line feed, or to the end of the input.
    virtual Result<std::string> ask(const Context& context, std::string_view prompt, Echo echo) = 0;
};

}  // namespace tarnwel
