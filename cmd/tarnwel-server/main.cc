#include <iostream>

#include "base/options.h"
#include "base/text.h"
#include "cmd/tarnwel-server/update.h"
#include "cmd/tarnwel-server/version.h"

namespace tarnwel {
namespace {

void print(std::string_view text) { std::cout << text << std::flush; }

Result<void> run(const std::vector<std::string>& arguments) {
    if (!arguments.empty() && arguments.front() == "update") {
        SystemClock clock;
        return runUpdate(Context::Root(clock), update::OwnSite(),
                         {arguments.begin() + 1, arguments.end()}, print);
    }
    bool showVersion = false;
    Options options("tarnwel-server", {{"version", &showVersion, "print the version and exit"}});
    const auto parsed = options.Parse(arguments, print);
    if (!parsed) {
        if (Is(parsed.error(), ErrHelp)) return {};
        return parsed.error();
    }
    if (!options.Rest().empty()) {
        return Error("unexpected arguments: " + ListText(options.Rest()));
    }
    if (showVersion) std::cout << programVersion << '\n';
    return {};
}

}  // namespace
}  // namespace tarnwel

int main(int count, char** arguments) {
    const auto result = tarnwel::run({arguments + 1, arguments + count});
    if (result) return 0;
    std::cerr << "tarnwel-server: " << result.error().Text() << '\n';
    return 1;
}
