/*
 * Answers questions from a prepared string and collects the printed text. A prompt ends up in
 * Output too, but the reply to it doesn't.
 */
#pragma once

#include <string>
#include <utility>

#include "base/console.h"

namespace tarnwel::kit {

// A console with prepared input, as from a pipe.
class FakeConsole final : public Console {
public:
    explicit FakeConsole(std::string input = "") : Input(std::move(input)) {}

    void Print(std::string_view text) override { Output += text; }
    bool IsTerminal() const override { return false; }

    std::string Input;  // not read yet
    std::string Output;

private:
    Result<std::string> ask(const Context&, std::string_view prompt, Echo) override {
        Print(prompt);
        const size_t end = Input.find('\n');
        // The line keeps its line feed. Input "a\nb" gives "a\n", then "b", then "" from there on.
        std::string line = end == std::string::npos ? Input : Input.substr(0, end + 1);
        Input.erase(0, line.size());
        return line;
    }
};

}  // namespace tarnwel::kit
