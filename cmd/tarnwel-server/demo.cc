/*
 * Exports the web page with a made-up home into a folder that is emptied first. The arguments are
 * parsed, then the target is checked against folders that must not be lost, and the whole content
 * is made in memory. Only then is the old folder removed and the new one written. That order
 * matters: a refused folder or a failed export leaves the target as it was.
 */
#include "cmd/tarnwel-server/demo.h"

#include "base/text.h"
#include "cmd/tarnwel-server/options.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/bridgerun/offers.h"
#include "internal/ui/demo/demo.h"
#include "internal/update/site.h"
#include "platform/files/files.h"
#include "platform/zone/zone.h"

namespace tarnwel {
namespace {

constexpr std::string_view doorsFile = R"({
  "delay": "30m",
  "doors": ["Garage", "Back Door"]
}
)";

// Whether the folder is missing, empty, or holds an earlier demo.
Result<bool> isFree(const std::string& folder) {
    // An earlier demo is recognised by the banner in its index.html. If that page can't be read,
    // the folder counts as not free.
    const auto entries = files::List(folder);
    if (!entries && Is(entries.error(), system::ErrNotFound)) return true;
    if (!entries) return entries.error();
    if (entries->empty()) return true;
    const auto page = files::Read(files::Join(folder, "index.html"));
    return page && AsText(*page).find(R"(class="demo-banner")") != std::string_view::npos;
}

// The folder will be emptied, so refuse folders that must not be lost.
Result<void> checkExpendable(const std::string& out, const std::string& stateFolder) {
    // Links are resolved first, so that a link to the home folder is compared by what it points
    // to.
    TRY(const auto real, files::RealPath(out));
    const auto refused = [&](std::string_view what) {
        return Errorf("-out {} is emptied first, which would delete {}", out, what);
    };
    const std::pair<std::string, std::string_view> precious[] = {
        {"/", "the whole system"},
        {homeFolder(), "the home folder"},
        {stateFolder, "the state folder"},
        {".", "the working folder"},
    };
    for (const auto& [folder, what] : precious) {
        // An empty path, such as an unknown home folder, has nothing to compare.
        if (folder.empty()) continue;
        TRY(const auto kept, files::RealPath(folder));
        // Refuses a target that contains the precious folder. With the home folder /home/ann, the
        // target /home is refused here, while /home/ann/demo gets through to the later checks.
        if (files::IsWithin(kept, real)) return refused(what);
    }
    TRY(const auto state, files::RealPath(stateFolder));
    const bool isOtherState = files::Exists(files::Join(real, "setup.json"));  // made by -dir
    // The loop has covered a target around the state folder; this covers one inside it, such as a
    // subfolder. A setup.json marks the state folder of a server that runs with another -dir.
    if (files::IsWithin(real, state) || isOtherState) return refused("the state folder");
    TRY(const bool free, isFree(real));
    if (!free) return refused("files that aren't a demo; choose a new folder");
    return {};
}

Result<void> replaceFolder(const std::string& out, const ui::demo::Files& content) {
    TRY(files::RemoveTree(out));
    // Names may contain folders, so the parent of each file is made before the file.
    for (const auto& [name, octets] : content) {
        const auto path = files::Join(out, name);
        TRY(files::MakeFolders(std::string(files::ParentOf(path)), 0755));
        TRY(files::Publish(path, AsBytes(octets), 0644));
    }
    return {};
}

}  // namespace

Result<void> runDemo(const driver::Table& drivers, const driver::Call& call) {
    std::string out;
    std::string base = "/helper/demo";
    Options options("tarnwel-server demo",
                    {{"out", &out, "directory to write the pages to; emptied first"},
                     {"base", &base, "the site path the pages are served under"}});
    TRY(options.Parse(call.Words, printer(call.Console)));
    if (out.empty() || !options.Rest().empty()) {
        return Error("usage: tarnwel-server demo -out DIR [-base /helper/demo]");
    }
    // The final message adds the slash again, so /helper/demo and /helper/demo/ give the same
    // result. A lone / becomes empty.
    if (base.ends_with('/')) base.pop_back();
    TRY(checkExpendable(out, call.DefaultDir));

    // The drivers are opened on a scratch folder, not on the default one, so that the person's own
    // accounts and files don't end up in the demo.
    TRY(const auto state, files::ScratchFolder::Make("tarnwel-demo-state-"));
    const auto home = call.Open(state->Path);
    // The clock is set to a fixed moment, so the time of the export doesn't show in the pages.
    const ui::demo::Options demo{
        .Version = std::string(programVersion),
        .Base = base,
        .Integrations = bridgerun::Cards(drivers, home),
        .Files = bridgerun::ConfigFiles(drivers, home),
        .FileContents = {{"doorwatch.json", std::string(doorsFile)}},
        .Now = zone::Zone().When({2026, 10, 17, 19, 42}),
        .Maker = ui::demo::OwnMaker(update::OwnSite().Page),
    };
    TRY(const auto content, ui::demo::Export(demo));
    TRY(replaceFolder(out, content));
    call.Say(Format("demo: {} files in {} ({}/)", content.size(), out, base));
    return {};
}

}  // namespace tarnwel
