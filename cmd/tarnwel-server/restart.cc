/*
 * Starts the program again in place of the running process, and sends crash reports to a log in
 * the state folder. reexec passes its arguments through restartArgs, which asks the option parser
 * whether they reset and, unless it clearly says no, adds -reset=false.
 */
#include "cmd/tarnwel-server/restart.h"

#include "cmd/tarnwel-server/options.h"
#include "platform/files/files.h"
#include "platform/process/self.h"

namespace tarnwel {

Error reexec(const std::vector<std::string>& arguments) {
    const auto path = process::OwnPath();
    return path ? process::Become(*path, restartArgs(arguments)) : path.error();
}

std::vector<std::string> restartArgs(const std::vector<std::string>& arguments) {
    auto result = arguments;
    if (arguments.size() < 2) return result;
    const auto parsed = [](auto from, auto to) {
        return parse({from, to}, [](std::string_view) {});
    };
    const auto first = arguments.begin() + 1;
    const auto chosen = parsed(first, arguments.end());
    if (chosen && *chosen && !(*chosen)->reset) return result;
    // A last "--" ends the options only if the words before it parse without it. Then {"-reset",
    // "--"} becomes {"-reset", "-reset=false", "--"}. In {"-dir", "--"} it is the folder's name,
    // and the new word must follow it.
    const bool afterWords = arguments.back() == "--" && parsed(first, arguments.end() - 1);
    result.insert(result.end() - (afterWords ? 1 : 0), "-reset=false");
    return result;
}

Result<void> crashLog(const std::string& stateFolder) {
    constexpr size_t maxOctets = size_t{1} << 20;
    TRY(const auto file, files::OpenLog(files::Join(stateFolder, "crash.log"), maxOctets));
    return process::ReportCrashes(file.Number());
}

}  // namespace tarnwel
