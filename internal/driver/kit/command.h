#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/options.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/saved.h"

// The kit holds what several drivers need. It shares the contract's namespace.
namespace tarnwel::driver {

struct Verb {
    std::string_view Name;
    std::function<Result<void>(const World&)> Run;
    bool ReadOnly = false;  // it may also run while a snapshot is half restored
};

// A driver's subcommand: "tarnwel-server lamp VERB -dir … -host …".
//
//     std::string host;
//     return driver::Command{
//         .Name = "lamp",
//         .Options = {{"host", &host, "with add: the lamp's address"}},
//         .Verbs = {{"add", [&](const World& world) { return add(call, world, host); }},
//                   ListVerb(call, Lamps, show)},
//     }.Run(call);
struct Command {
    std::string_view Name;
    std::vector<Option> Options;  // of all verbs, besides -dir
    std::vector<Verb> Verbs;

    // Replace the usual texts: without a verb ("lamp add or list"), and with an unknown one ("lamp
    // dim: want add or list").
    std::string NoVerb;
    std::function<std::string(const std::string& verb)> Unknown;
    // Receives the words after the options. Without it they are refused.
    std::vector<std::string>* Rest = nullptr;
    // Checks the options before the verb is looked up.
    std::function<Result<void>(const std::string& verb)> Check;
    // Receives the names of the given options, for drivers that tell -x=false from no -x.
    std::set<std::string>* Given = nullptr;

    // A request for help prints the usage and succeeds.
    Result<void> Run(const Call& call) const;
};

inline constexpr bool ReadOnly = true;

// The verb "list": `show` prints one saved record.
template <class T>
Verb ListVerb(const Call& call, const SavedList<T>& saved, void (*show)(const Call&, const T&)) {
    const auto list = [&call, saved, show](const World& world) -> Result<void> {
        TRY(const auto records, saved.Load(world));
        for (const auto& record : records) show(call, record);
        return {};
    };
    return {"list", list, ReadOnly};
}

}  // namespace tarnwel::driver
