#include <iostream>

#include "base/options.h"
#include "base/text.h"

namespace tarnwel {
namespace {

constexpr std::string_view version = "1.0.359";

Result<void> run(const std::vector<std::string>& arguments) {
    bool showVersion = false;
    Options options("tarnwel-server", {{"version", &showVersion, "print the version and exit"}});
    const auto parsed = options.Parse(arguments, [](std::string_view text) { std::cout << text; });
    if (!parsed) {
        if (Is(parsed.error(), ErrHelp)) return {};
        return parsed.error();
    }
    if (!options.Rest().empty()) {
        return Error("unexpected arguments: " + ListText(options.Rest()));
    }
    if (showVersion) std::cout << version << '\n';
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
