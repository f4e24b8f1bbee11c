/*
 * Finds the one-off job that the first word of the command line names: first in the table of
 * built-in jobs, then among the drivers. The job gets a Call with the remaining words, the console
 * and two callbacks, one to open a driver and one to prepare a folder for writing. A word that
 * names nothing gives an empty optional, but a driver known to be absent gives an error.
 */
#include "cmd/tarnwel-server/subcommand.h"

#include "cmd/tarnwel-server/demo.h"
#include "cmd/tarnwel-server/discovery.h"
#include "cmd/tarnwel-server/options.h"
#include "cmd/tarnwel-server/page_command.h"
#include "cmd/tarnwel-server/update.h"
#include "internal/bridgerun/pin.h"
#include "internal/snapshot/restore.h"
#include "platform/files/files.h"
#include "platform/process/as_owner.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

struct job {
    std::string_view Word;
    Result<void> (*Run)(const driver::Table& drivers, const driver::Call& call);
    bool NeedsVerb = false;  // needs a second word, otherwise it is no subcommand
};

constexpr job jobs[] = {
    {.Word = "bridge", .Run = bridgerun::RunCommand, .NeedsVerb = true},
    {"demo", runDemo},
    {"discover", runDiscover},
    {"ui", [](const driver::Table&,
              const driver::Call& call) { return runUI(call.Words, printer(call.Console)); }},
    {"update",
     [](const driver::Table&, const driver::Call& call) {
         return runUpdate(call.Ctx, update::OwnSite(), call.Words, printer(call.Console));
     }},
};

}  // namespace

std::optional<Result<void>> subcommand(const Context& context, const driver::Table& drivers,
                                       const std::vector<std::string>& words, Console& console) {
    if (words.empty()) return {};
    Logger logger(context.Time(), {ToDescriptor(process::StandardError)});
    // Declared outside the lambda so that it lasts until the job has returned. Once set, it stays,
    // even if a later call names another folder.
    std::unique_ptr<process::AsOwner> asOwner;  // under sudo, since the first write
    const auto prepareToWrite = [&](const std::string& stateFolder) -> Result<void> {
        // The folder is made first, so that the two calls below find it there.
        TRY(makeStateFolder(stateFolder));
        if (!asOwner) {
            TRY(asOwner, process::AsOwner::Of(stateFolder));
        }
        return checkNoRestore(stateFolder);
    };
    // Open and MayWrite refer to locals of this function, so a job must not keep them after it
    // returns. Skipping the first word is valid because empty words were turned away above.
    const driver::Call call{
        .Ctx = context,
        .Words = {words.begin() + 1, words.end()},
        .Console = console,
        .DefaultDir = defaultDir(),
        .Open = [&](const auto& dir) { return drivers.Open(dir, context.Time(), logger.Print()); },
        .MayWrite = prepareToWrite,
    };
    const auto& word = words[0];
    for (const auto& job : jobs) {
        // A lone "bridge" leaves Call.Words empty, so its row is skipped and the word goes on to
        // the drivers.
        if (job.Word != word || (job.NeedsVerb && call.Words.empty())) continue;
        return job.Run(drivers, call);
    }
    const auto* row = drivers.Find(word);
    if (row != nullptr && row->Run != nullptr) return row->Run(call);
    if (drivers.FindAbsent(word) != nullptr) return Wrap(word, driver::ErrAbsent);
    return {};
}

std::vector<std::string_view> ownWords() {
    std::vector<std::string_view> words;
    for (const auto& job : jobs) words.push_back(job.Word);
    return words;
}

std::vector<std::string_view> subcommands(const driver::Table& drivers) {
    auto words = ownWords();
    for (const auto* row : drivers.In({})) {
        if (row->Run != nullptr) words.push_back(row->Name);
    }
    return words;
}

Options::Print printer(Console& console) {
    // The result refers to the console and must not outlive it.
    return [&console](std::string_view text) { console.Print(text); };
}

Result<void> makeStateFolder(const std::string& stateFolder) {
    return files::MakeFolders(stateFolder, 0700, files::Owner::Caller);
}

Result<void> checkNoRestore(const std::string& stateFolder) {
    TRY(const bool begun, snapshot::Begun(stateFolder));
    if (!begun) return {};
    return Error("a snapshot is half restored; start tarnwel-server once to finish that");
}

}  // namespace tarnwel
