#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/console.h"
#include "internal/driver/world.h"

namespace tarnwel::driver {

// One call of a subcommand. kit/command.h parses its verbs and options.
struct Call {
    Context Ctx;
    std::vector<std::string> Words;  // the arguments after the subcommand's name
    tarnwel::Console& Console;

    std::string DefaultDir;  // the default of -dir
    std::function<World(const std::string& stateDir)> Open;
    // Fails while nothing may be written there.
    std::function<Result<void>(const std::string& stateDir)> MayWrite;

    void Say(const std::string& line) const { Console.Print(line + '\n'); }
};

}  // namespace tarnwel::driver
