#include "cmd/tarnwel-server/run.h"

#include "base/join.h"
#include "base/text.h"
#include "cmd/tarnwel-server/home_server.h"
#include "cmd/tarnwel-server/interface.h"
#include "cmd/tarnwel-server/options.h"
#include "cmd/tarnwel-server/pairing.h"
#include "cmd/tarnwel-server/state_file.h"
#include "cmd/tarnwel-server/subcommand.h"
#include "internal/bridgerun/pin.h"
#include "internal/drivers/all/all.h"
#include "internal/ui/logs.h"
#include "platform/files/files.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

constexpr size_t linesOfLog = 2000;  // shown on the web page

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

Result<void> run(const Context& root, const std::vector<std::string>& arguments, Console& console) {
    const auto drivers = all::Drivers();
    if (const auto done = subcommand(root, drivers, arguments, console)) return *done;
    const auto print = printer(console);
    const auto chosen = parse(arguments, print);
    if (!chosen) {
        if (!Is(chosen.error(), ErrHelp)) return chosen.error();
        print(Format("\nSubcommands, each with a -help of its own: {}\n",
                     JoinTexts(subcommands(drivers), ", ")));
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
