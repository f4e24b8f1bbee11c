#pragma once

#include "base/console.h"

namespace tarnwel::process {

// The console on two open descriptors: a terminal, files or pipes. It doesn't close them. If it has
// turned the echo off, the echo comes back even when a signal ends or stops the program.
class Terminal final : public Console {
public:
    Terminal() = default;  // standard input and output
    Terminal(int input, int output) : input(input), output(output) {}

    void Print(std::string_view text) override;
    bool IsTerminal() const override;
    bool LostOutput() const { return lost; }  // something could not be printed

private:
    Result<std::string> ask(const Context& context, std::string_view prompt, Echo echo) override;

    const int input = 0;
    const int output = 1;
    bool lost = false;
};

}  // namespace tarnwel::process
