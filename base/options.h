#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/clock.h"
#include "base/result.h"

namespace tarnwel {

// One option of a command line: "-port 5540". What Value points to holds the default before and the
// chosen value after Parse.
struct Option {
    std::string Name;  // without a dash
    std::variant<std::string*, int*, unsigned*, bool*, Duration*> Value;
    std::string Help;
};

inline constexpr ErrorKind ErrHelp{"help requested"};

// The options that a command knows:
//
//     int count = 4;
//     bool verbose = false;
//     Options options("lamp", {{"count", &count, "lamps to use"}, {"v", &verbose, "say more"}});
//     TRY(options.Parse(arguments, print));
class Options {
public:
    using Print = std::function<void(std::string_view text)>;

    Options(const std::string& command, std::vector<Option> table);

    // Takes `-x value`, `-x=value`, the same with two dashes, and a truth value as `-x` alone or
    // `-x=false`. If an option is given twice, the last counts. Ends at "--" or before the first
    // word without a dash. Options before a mistake keep their new values. -h and -help print the
    // usage and return ErrHelp; a mistake prints nothing.
    Result<void> Parse(const std::vector<std::string>& arguments, const Print& print);

    const std::vector<std::string>& Rest() const { return rest; }  // the words after the options
    const std::set<std::string>& Given() const { return given; }   // by name
    const std::string& Usage() const { return usage; }

private:
    Result<void> parse(const std::vector<std::string>& arguments);

    const std::vector<Option> table;
    const std::string usage;  // made while the values still are the defaults
    std::vector<std::string> rest;
    std::set<std::string> given;
};

}  // namespace tarnwel
