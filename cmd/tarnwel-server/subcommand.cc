#include "cmd/tarnwel-server/subcommand.h"

#include "cmd/tarnwel-server/page_command.h"
#include "cmd/tarnwel-server/update.h"
#include "internal/snapshot/restore.h"

namespace tarnwel {
namespace {

struct job {
    std::string_view Word;
    Result<void> (*Run)(const Context& context, const std::vector<std::string>& words,
                        const Options::Print& print);  // `words` are those after its own
};

constexpr job jobs[] = {
    {"ui", [](const Context&, const std::vector<std::string>& words,
              const Options::Print& print) { return runUI(words, print); }},
    {"update",
     [](const Context& context, const std::vector<std::string>& words,
        const Options::Print& print) {
         return runUpdate(context, update::OwnSite(), words, print);
     }},
};

}  // namespace

std::optional<Result<void>> subcommand(const Context& context,
                                       const std::vector<std::string>& words,
                                       const Options::Print& print) {
    if (words.empty()) return {};
    for (const auto& job : jobs) {
        if (job.Word == words[0]) {
            return job.Run(context, {words.begin() + 1, words.end()}, print);
        }
    }
    return {};
}

Result<void> checkNoRestore(const std::string& stateFolder) {
    TRY(const bool begun, snapshot::Begun(stateFolder));
    if (!begun) return {};
    return Error("a snapshot is half restored; start tarnwel-server once to finish that");
}

}  // namespace tarnwel
