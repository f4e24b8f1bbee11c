#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/console.h"
#include "internal/driver/world.h"

namespace tarnwel::driver {

// One call of a subcommand. kit/command.h makes verbs and options of it.
struct Call {
    Context Ctx;
    std::vector<std::string> Words;  // after the subcommand's own
    tarnwel::Console& Console;

    std::string DefaultDir;  // of -dir
    std::function<World(const std::string& stateDir)> Open;
    // Fails while nothing must be written there.
    std::function<Result<void>(const std::string& stateDir)> MayWrite;

    void Say(const std::string& line) const { Console.Print(line + '\n'); }
};

}  // namespace tarnwel::driver
