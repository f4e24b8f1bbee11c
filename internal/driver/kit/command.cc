/*
 * Runs a driver's subcommand: the first word is the verb, the rest are parsed as options, and the
 * verb's function runs last. Parsing writes the option values through the pointers in Options, so
 * Check and the verb can rely on them. The state directory is opened only after the verb is found
 * and, unless it is read-only, MayWrite has agreed.
 */
#include "internal/driver/kit/command.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::driver {
namespace {

// "add, learn or list"
std::string choice(const std::vector<Verb>& verbs) {
    std::string text;
    for (size_t i = 0; i < verbs.size(); i++) {
        // Of three verbs, i = 1 is preceded by a comma and i = 2, the last, by "or".
        if (i > 0) text += i + 1 < verbs.size() ? ", " : " or ";
        text += verbs[i].Name;
    }
    return text;
}

}  // namespace

Result<void> Command::Run(const Call& call) const {
    if (call.Words.empty()) {
        return Error(NoVerb.empty() ? Format("{} {}", Name, choice(Verbs)) : NoVerb);
    }
    const auto& word = call.Words[0];
    const bool helpAlone = word == "-h" || word == "-help" || word == "--help";

    std::string dir = call.DefaultDir;
    auto table = Options;
    table.push_back({"dir", &dir, "state directory"});
    tarnwel::Options options(Format("tarnwel-server {} {}", Name, helpAlone ? choice(Verbs) : word),
                             std::move(table));
    // A help word in the verb's place stays in the list, so that the parser answers it; a verb is
    // skipped.
    const auto parsed = options.Parse({call.Words.begin() + (helpAlone ? 0 : 1), call.Words.end()},
                                      [&](std::string_view text) { call.Console.Print(text); });
    if (!parsed) return Is(parsed.error(), ErrHelp) ? Result<void>() : parsed;
    if (Rest != nullptr) {
        *Rest = options.Rest();
    } else if (!options.Rest().empty()) {
        return Error("unexpected arguments: " + ListText(options.Rest()));
    }
    if (Given != nullptr) *Given = options.Given();
    if (Check) TRY(Check(word));

    const auto verb = std::ranges::find(Verbs, word, &Verb::Name);
    if (verb == Verbs.end()) {
        return Error(Unknown ? Unknown(word) : Format("{} {}: want {}", Name, word, choice(Verbs)));
    }
    if (!verb->ReadOnly) TRY(call.MayWrite(dir));
    return verb->Run(call.Open(dir));
}

}  // namespace tarnwel::driver
