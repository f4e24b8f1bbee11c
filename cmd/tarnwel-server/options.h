#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/console.h"
#include "base/log.h"
#include "base/options.h"
#include "internal/ui/settings.h"

namespace tarnwel {

inline constexpr int defaultPagePort = 8750;

std::string homeFolder();  // "" when it is not known
std::string defaultDir();

// What the server was told to do.
struct options {
    ui::Values settings = ui::DefaultValues();  // the options that the web page can change too

    std::string dir = defaultDir();  // the state directory
    std::string iface;
    unsigned port = 5540;
    std::string apiAddr;  // "": off, as the other addresses
    std::string apiTokenFile;
    std::string ntfyTokenFile;
    std::string uiAddr = ":" + std::to_string(defaultPagePort);
    std::string group;
    bool pin = false;
    bool open = false;
    bool reset = false;
    bool verbose = false;
    bool traced = false;

    std::set<std::string> set;  // those that were given
    std::string line;           // all of them, as they were given
};

// Nothing when the command line only asked for the version, which is printed then.
Result<std::optional<options>> parse(const std::vector<std::string>& arguments,
                                     const Options::Print& print);

// The program's arguments for a restart, without -reset.
std::vector<std::string> restartArgs(const std::vector<std::string>& arguments);

// Lays what the web page has saved over the options that weren't given. A setting that doesn't fit
// is logged and left out.
void applySettings(options& options, const Logf& logf);

// For subcommands, whose arguments are only options. Fails with ErrHelp after -help.
Result<void> parseOnly(Options& options, const std::vector<std::string>& arguments,
                       const Options::Print& print);
Options::Print printer(Console& console);

}  // namespace tarnwel
