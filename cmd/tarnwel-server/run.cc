#include "cmd/tarnwel-server/run.h"

#include "base/join.h"
#include "base/text.h"
#include "cmd/tarnwel-server/demo.h"
#include "cmd/tarnwel-server/discovery.h"
#include "cmd/tarnwel-server/home_server.h"
#include "cmd/tarnwel-server/network.h"
#include "cmd/tarnwel-server/options.h"
#include "cmd/tarnwel-server/page_command.h"
#include "cmd/tarnwel-server/pairing.h"
#include "cmd/tarnwel-server/state_file.h"
#include "cmd/tarnwel-server/update.h"
#include "internal/bridgerun/pin.h"
#include "internal/drivers/all/all.h"
#include "internal/snapshot/restore.h"
#include "internal/ui/logs.h"
#include "platform/files/files.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

constexpr size_t linesOfLog = 2000;  // shown on the web page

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

// The folder belongs to the caller, even if the superuser makes it in another user's folder.
Result<void> makeStateFolder(const std::string& stateFolder) {
    return files::MakeFolders(stateFolder, 0700, files::Owner::Caller);
}

// Call this before writing a file that snapshots contain, while the server isn't running. During an
// unfinished restore such a file would be lost, or would block the next start.
Result<void> checkNoRestore(const std::string& stateFolder) {
    TRY(const bool begun, snapshot::Begun(stateFolder));
    if (!begun) return {};
    return Error("a snapshot is half restored; start tarnwel-server once to finish that");
}

// Runs the one-off job that the first words name, and gives its result. Empty when they name none:
// then they are the server's options.
std::optional<Result<void>> subcommand(const Context& context, const driver::Table& drivers,
                                       const std::vector<std::string>& words, Console& console) {
    if (words.empty()) return {};
    Logger logger(context.Time(), {ToDescriptor(process::StandardError)});
    std::unique_ptr<process::AsOwner> asOwner;  // under sudo, since the first write
    const auto prepareToWrite = [&](const std::string& stateFolder) -> Result<void> {
        TRY(makeStateFolder(stateFolder));
        if (!asOwner) {
            TRY(asOwner, process::AsOwner::Of(stateFolder));
        }
        return checkNoRestore(stateFolder);
    };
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
        if (job.Word != word || (job.NeedsVerb && call.Words.empty())) continue;
        auto done = job.Run(drivers, call);
        return !done && Is(done.error(), ErrHelp) ? Result<void>() : done;
    }
    const auto* row = drivers.Find(word);
    if (row != nullptr && row->Command != nullptr) return row->Command(call);
    if (drivers.FindAbsent(word) != nullptr) return Wrap(word, driver::ErrAbsent);
    return {};
}

Result<void> printPairing(options options, const Options::Print& print, const Logf& logf) {
    TRY(checkNoRestore(options.dir));
    bridgerun::NoteUnusedFolder(options.dir, logf);
    applySettings(options, logf);
    // The code can be shown without a network, and even if the server would refuse its state.
    const auto interface = pickInterface(options.iface);
    TRY(const auto setup, setupcode::Load(files::Join(options.dir, "setup.json"),
                                          interface ? macID(*interface) : ""));
    const auto state = loadState(files::Join(options.dir, "state.json"));
    return showSetup(screen::Own(print), setup, options.settings.Name, options.dir,
                     state ? state->Device.Fabrics.size() : 0, options.open);
}

}  // namespace

std::vector<std::string_view> ownWords() {
    std::vector<std::string_view> words;
    for (const auto& job : jobs) words.push_back(job.Word);
    return words;
}

Result<void> run(const Context& root, const std::vector<std::string>& arguments, Console& console) {
    const auto drivers = all::Drivers();
    if (const auto done = subcommand(root, drivers, arguments, console)) return *done;
    const auto print = printer(console);
    const auto chosen = parse(arguments, print);
    if (!chosen) {
        if (!Is(chosen.error(), ErrHelp)) return chosen.error();
        auto words = ownWords();
        for (const auto* row : drivers.In({})) {
            if (row->Command != nullptr) words.push_back(row->Name);
        }
        print(Format("\nSubcommands, each with a -help of its own: {}\n", JoinTexts(words, ", ")));
        return {};
    }
    if (!*chosen) return {};
    const auto& options = **chosen;
    TRY(makeStateFolder(options.dir));

    ui::Logs logs(linesOfLog, root.Time());
    Logger logger(root.Time(), {ToDescriptor(process::StandardOutput),
                                [&](std::string_view octets) { logs.Write(octets); }});
    if (options.pin) {
        Logger notes(root.Time(), {ToDescriptor(process::StandardError)});
        return printPairing(options, print, notes.Print());
    }
    return serveHome(root, options, logs, logger.Print());
}

}  // namespace tarnwel
