/*
 * Exports the web page of a made-up home as static files. It sets up a real store, log and server
 * around a scratch folder and a clock that stands still, fills the log, the history and the home's
 * state, and then calls the server's handler for each page as a signed-in visitor. Each answer is
 * rewritten for its folder and kept in a map by relative path. The order matters: the clock must
 * show the final moment before the config is built, and both replays must be done before the first
 * page is fetched.
 */
#include "internal/ui/demo/demo.h"

#include "base/text.h"
#include "internal/ui/demo/made_up.h"
#include "internal/ui/demo/rewrite.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/server/server.h"
#include "platform/crypto/random.h"
#include "platform/files/files.h"

namespace tarnwel::ui::demo {
namespace {

using namespace std::chrono_literals;

// The answer of the functions that exist only so that their buttons are drawn, and of saving a
// camera's settings.
constexpr ErrorKind errDemo{"this is a demo"};
constexpr size_t logLines = 2000;
constexpr uint32_t passwordIterations = 1;  // enough for a random one that is used only briefly

// Added to the exported app.css only, so the asset that the real page uses stays without it.
constexpr std::string_view bannerStyle = R"(
/* The website's demo of this page. */
.demo-banner { margin: 0; padding: .7rem 1rem; background: #f2a341; color: #291c57; text-align: center; font-size: .95rem; line-height: 1.4; }
.demo-banner a { color: #291c57; font-weight: 600; }
)";

// It shows the time that it was set to, and its timers never fire.
struct stoppedClock final : Clock {
    WallTime Wall;

    // Mono is derived from Wall, so setting Wall moves both and a time span is the same by either.
    Moment Now() const override { return {Wall, MonoTime(Wall.time_since_epoch())}; }
    void sooner() override {}
};

void offerHelper(Config& config) {
    const auto now = config.Now();
    const auto helper = madeUpHelper(now);
    config.Running = DefaultValues();
    // Replaces only the counts inside the default values, with 8 timers, 4 alerts and 2 date
    // ranges. The other defaults stay.
    static_cast<helper::Counts&>(config.Running) = helper.Counts;
    config.Name = config.Running.Name;
    config.Running.HistoryHours = 24;
    // Both times go back by the same amount, so the program has been up for 76 hours and 12
    // minutes by either one.
    config.Started.Wall -= 76h + 12min;
    config.Started.Mono -= 76h + 12min;
    // This function and those below hold copies, because they are called long after the locals
    // here are gone.
    config.Helper = [helper] { return helper; };
    config.Status = [now] {
        return Status{
            .Interface = "en0",
            .Addrs = {"192.168.1.20"},
            .Port = 5540,
            .TimeZone = "America/Los_Angeles",
            .Fabrics = {{.Index = 1, .VendorID = 0x1349}, {.Index = 2, .VendorID = 0x1384}},
            .Bridge = madeUpBridge(now)};
    };
    // Latest is the running version itself, so there is no newer one to offer.
    config.Update = [now, version = config.Version] {
        return UpdateInfo{.Current = version, .Latest = version, .Checked = now - 3h};
    };
}

// The cameras come from the same made-up bridge as the status, so their keys, names and pairing
// agree. Reading gives the same settings for each camera, and writing fails.
void offerDevices(Config& config) {
    const auto cameras = madeUpBridge(config.Now()).Cameras;
    std::vector<CameraCode> codes;
    for (const auto& camera : cameras) {
        config.Cameras.push_back({
            .Key = camera.Key,
            .Name = camera.Name,
            .Read = [](auto&&...) { return cards::CameraAnswer{.Settings = madeUpCamera()}; },
            .Write = [](auto&&...) { return cards::CameraAnswer{.Failure = Error(errDemo)}; },
        });
        codes.push_back({.Name = camera.Name, .Paired = camera.Paired});
    }
    config.CameraCodes = [codes] { return codes; };
    config.Accounts = madeUpAccounts;
    config.Discovered = [now = config.Now()] { return madeUpDiscovery(now); };
}

// Nobody presses these buttons, but the pages draw a button only if its function exists.
void offerButtons(Config& config) {
    // One lambda serves them all: it takes any arguments, and its error converts to a Result of
    // any type.
    const auto refuse = [](auto&&...) { return Error(errDemo); };
    config.Cancel = refuse;
    config.Restart = refuse;
    config.RestartDriver = refuse;
    config.MatterCode = refuse;
    config.BridgeCode = refuse;
    // It returns nothing and so cannot refuse.
    config.Scan = [] {};
}

Config pageConfig(const Options& options, Config config) {
    config.Demo = true;
    // This has to come before offerHelper, which copies the version into the update information.
    config.Version = options.Version;
    config.Site = options.Maker.Product;
    config.Integrations = options.Integrations;
    for (const auto& file : options.Files) {
        // Such a file gets its card and page only if the options bring its contents.
        if (file.OnlyIfPresent && !options.FileContents.contains(file.Name)) continue;
        config.Files.push_back(file);
    }
    offerHelper(config);
    offerDevices(config);
    offerButtons(config);
    return config;
}

// A path that is missing here gets no file. The two ranges are separate pages because a static
// file cannot react to a query. The camera paths are written out, so they must match the keys in
// madeUpBridge.
std::vector<std::string> pagesOf(const Config& config) {
    std::vector<std::string> paths = {
        "/",         "/?range=1h", "/?range=24h", "/home",    "/devices",  "/add",      "/pair",
        "/settings", "/logs",      "/snapshot",   "/account", "/camera/0", "/camera/1",
    };
    for (const auto& card : config.Integrations) paths.push_back("/add/" + card.ID);
    for (const auto& file : config.Files) paths.push_back("/files/" + file.Name);
    return paths;
}

// A signed-in browser in the home.
struct visitor {
    const server::Server& Server;
    Context Ctx;
    std::string Session;

    Result<std::string> Fetch(const std::string& method, const std::string& path) const {
        auto answer = Server.Handle(Ctx, {.Method = method,
                                          .Target = path,
                                          .Headers = {{"Cookie", "tarnwel_session=" + Session}},
                                          .Peer = "192.168.1.50:50000"});
        // Any other status is an error, a redirect too, so the export fails instead of saving such
        // an answer as a page.
        if (answer.Status == 200) return std::move(answer.Body);
        return Errorf("{} {}: {} {}", method, path, answer.Status, Trim(answer.Body));
    }

    Result<std::string> Open(const std::string& path) const {
        TRY(auto page, Fetch("GET", path));
        if (!path.starts_with("/camera/")) return page;
        // The settings come from a request of their own, which static files could not answer. So
        // the answer to /camera/0/read is put into the page /camera/0 here.
        TRY(const auto settings, Fetch("POST", path + "/read"));
        return fillDiv(std::move(page), "camera-settings", settings);
    }
};

Result<Files> exportPages(const visitor& visitor, const std::vector<std::string>& paths,
                          const Options& options) {
    staticSite site{.Base = options.Base, .Maker = options.Maker};
    // All folders are known before the first page is rewritten, as a page may link to one that
    // comes later in the list.
    for (const auto& path : paths) site.Folders.insert(folderOf(path));

    Files files;
    for (const auto& path : paths) {
        const auto folder = folderOf(path);
        TRY(const auto page, visitor.Open(path));
        auto rewritten = site.Rewrite(page, folder);
        if (!rewritten) return Wrap(path, rewritten.error());
        // The page /home has the folder /home/, and without the leading slash its file is
        // home/index.html.
        files[folder.substr(1) + "index.html"] = *std::move(rewritten);
    }
    for (const auto* name : {"app.css", "icon.svg"}) files[name] = look::FindAsset(name)->Content;
    // This has to follow the loop, which assigns the whole file.
    files["app.css"] += bannerStyle;
    return files;
}

Result<std::unique_ptr<Store>> openStore(const std::string& folder) {
    TRY(auto store, Store::Open(files::Join(folder, StoreFile), passwordIterations));
    // The 16 octets become 32 hex digits. The password is not kept, because the visitor gets a
    // session straight from the store.
    TRY(store->SetPassword("demo-" + Hex(crypto::SystemRandom().Octets(16))));
    TRY(store->SetWizardDone());
    return store;
}

}  // namespace

Result<Files> Export(const Options& options) {
    // Declared first and so destroyed last, after the store and the server that work with it.
    TRY(const auto folder, files::ScratchFolder::Make("tarnwel-demo-"));
    const auto bridgeDir = files::Join(folder->Path, "bridge");
    TRY(files::MakeFolders(bridgeDir));
    for (const auto& [name, content] : options.FileContents) {
        TRY(files::Write(files::Join(bridgeDir, name), AsBytes(content)));
    }
    TRY(const auto store, openStore(folder->Path));
    TRY(const auto app, store->AddSender("Robin's MacBook Air", options.Now - 72h));

    stoppedClock clock;
    Logs logs(logLines, clock);
    for (const auto& line : madeUpLog(options.Now)) {
        // Logs has this clock, so each line is written at its own time. The lines are sorted, and
        // the clock only moves forward.
        clock.Wall = line.At;
        logs.Write(line.Text + '\n');
    }
    // The config takes its start time from the clock, and the made-up data takes its now from it.
    clock.Wall = options.Now;

    const auto config = pageConfig(options, {.Clock = clock,
                                             .Store = *store,
                                             .Logs = logs,
                                             .Dir = folder->Path,
                                             .BridgeDir = bridgeDir});
    home::State family;
    // The clock, the logs, the store and the home's state are declared earlier, so they outlive
    // the server. The state is still empty here and is filled below.
    server::Server server(config, family);
    replayDay(server.History(), logs, options.Now);
    TRY(replayHome(family, app.Sender, options.Now));

    const visitor visitor{server, Context::Root(clock), store->NewSession(options.Now)};
    TRY(auto files, exportPages(visitor, pagesOf(config), options));
    // The app's random ID is part of its button's id. A fixed one keeps the files the same.
    auto& home = files["home/index.html"];
    if (const auto at = home.find(app.Sender.ID); at != home.npos) {
        home.replace(at, app.Sender.ID.size(), "app");
    }
    return files;
}

}  // namespace tarnwel::ui::demo
