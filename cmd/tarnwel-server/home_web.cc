/*
 * Takes the ports of the web page and the settings API, and later serves both on them.
 * webAccess::Open must come first: it leaves the listeners in webAccess, and serveApi and webPage
 * move them out, so each can be served once. The page reaches the rest of the server through
 * functions in its ui::Config, which refer to the Matter side, the HomeKit side, the search and
 * the updater. All of these must therefore outlive the page.
 */
#include "cmd/tarnwel-server/home_web.h"

#include "base/text.h"
#include "cmd/tarnwel-server/discovery.h"
#include "cmd/tarnwel-server/network.h"
#include "cmd/tarnwel-server/page_command.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/webtls/webtls.h"
#include "platform/net/host_port.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

// What a person types to run the program. The desktop app's copy isn't on the search path, so that
// takes the full path.
std::string command(const options& options) {
    // Falls back to the bare name if the program can't find its own path.
    const auto path = process::OwnPath();
    return path && !options.group.empty() ? shellQuote(*path) : "tarnwel-server";
}

// The functions keep a reference to `updates`, which must outlive the config.
void offerUpdates(ui::Config& config, updater& updates) {
    config.Update = [&updates] { return updates.state(); };
    config.CheckUpdate = [&updates](const Context& context) { return updates.now(context); };
    // StartUpdate then stays unset, while the state and the check are still offered.
    if (!updates.canStart()) return;
    config.StartUpdate = [&updates, &clock = config.Clock] {
        return updates.start(clock.Now().Wall);
    };
}

}  // namespace

// A failure here refuses the start, except one of the certificate. It happens before
// matterSide::Open, so a port in use can't cost the saved homes.
Result<void> webAccess::Open(core& shared) {
    const auto& options = shared.options;
    if (shared.hasPage()) {
        auto listening = net::ListenHostPort(shared.running, options.uiAddr);
        if (!listening) return Wrap("-ui", listening.error());
        pagePort = *std::move(listening);
    }
    if (!options.apiAddr.empty()) {
        TRY(apiPort, net::ListenHostPort(shared.running, options.apiAddr));
        // Kept as text because serveApi moves the listener away, and the page's status still shows
        // the address.
        apiAddress = apiPort->Local().Text();
    }
    // Without the page neither the store nor a certificate is opened, so no web-tls.pem appears.
    if (!shared.hasPage()) return {};

    TRY(store, ui::Store::Open(shared.file(ui::StoreFile)));
    auto loaded =
        webtls::Certificate::Open(options.dir, net::HostName(), shared.root.Time(), shared.logf);
    if (loaded) {
        certificate = *std::move(loaded);
    } else {
        // Not a reason to refuse the start: `certificate` stays null, and webPage then serves the
        // listener as it is.
        shared.logf("{}; the web page is plain HTTP only", loaded.error());
    }
    return {};
}

std::unique_ptr<discover::Runner> searchNetwork(core& shared) {
    if (!shared.options.settings.Discover) return nullptr;
    // The runner calls this later, so `shared` must outlive it.
    const auto find = [&shared](const Context& context) {
        return findDevices(context, shared.interface.Name, shared.options.dir, shared.drivers,
                           shared.world);
    };
    return std::make_unique<discover::Runner>(shared.root, find, shared.logf);
}

std::unique_ptr<http::Server> serveApi(core& shared, webAccess& access, helper::Helper& helper,
                                       discover::Runner* search) {
    if (!access.apiPort) return nullptr;
    shared.logf("settings API on " + access.apiAddress);
    auto handler = helper.Handler(shared.apiToken);
    // The search wraps the helper's handler, and both ask for the same token.
    if (search != nullptr) handler = search->Handler(shared.apiToken, std::move(handler));
    auto api = std::make_unique<http::Server>(shared.root, std::move(handler),
                                              http::ServerOptions{.Logf = shared.logf});
    // Leaves apiPort null, so a second call would serve nothing.
    api->Listen(std::move(access.apiPort));
    return api;
}

// The members start in the order of their declaration: `checking` and config() use `updates`,
// `graphs` and `web` use `pages`. They end in reverse, so no request or worker outlives what it
// uses.
webPage::webPage(core& shared, webAccess& access, matterSide& matter, const homekitSide& homekit,
                 ui::Logs& logs, discover::Runner* search)
    : shared(shared),
      access(access),
      matter(matter),
      homekit(homekit),
      updates(newUpdater(shared.options, update::OwnSite(), shared.logf)),
      checking(shared.root, "updates",
               [this](const Context& context) {
                   // Without an updater this worker has nothing to do and ends at once.
                   if (updates) updates->run(context);
               }),
      pages(config(logs, search), access.home),
      graphs(shared.root, "graphs", [this](const Context& context) { pages.Run(context); }),
      web(shared.root,
          [this](const Context& context, http::Request request) {
              return pages.Handle(context, std::move(request));
          },
          {.Logf = shared.logf}) {
    // Read before the listener is moved away below.
    const auto local = access.pagePort->Local();
    auto news = Format("web page on port {}", local.Port);
    if (access.store->NeedsPassword()) {
        news += Format(": the first visit asks for a one-time code; {} ui code{} prints it",
                       command(shared.options), dirArgument(shared.options.dir));
    }
    auto listener = std::move(access.pagePort);
    if (access.certificate) {
        // One port then serves both HTTPS and plain HTTP. The certificate is asked for through a
        // function, so a renewed one is used without a restart.
        listener = webtls::Sniff(std::move(listener),
                                 [&access] { return access.certificate->Current().TLS; });
    }
    web.Listen(std::move(listener));
    shared.logf(news);
    const auto address = pageAddress(local, shared.interface);
    // There is no address to show if the page listens everywhere but the interface has no IPv4
    // address.
    if (!address.empty()) shared.logf("open {} in a browser", address);
}

// Runs while the constructor is still making its members: `updates` is there, but `pages`,
// `graphs` and `web` are not, so it must not touch them. Functions that capture `this` are only
// stored here and called later.
ui::Config webPage::config(ui::Logs& logs, discover::Runner* search) const {
    const auto& options = shared.options;
    ui::Config config{
        .Clock = shared.root.Time(), .Store = *access.store, .Logs = logs, .Logf = shared.logf};
    config.Name = options.settings.Name;
    config.Version = programVersion;
    config.Site = update::OwnSite().Page;
    config.Dir = options.dir;
    config.CheckSnapshot = [&clock = config.Clock](const snapshot::Snapshot& uploaded) {
        return checkSnapshot(uploaded, clock);
    };
    config.Command = command(options);
    config.DirArg = dirArgument(options.dir);
    config.Running = options.settings;
    config.Locked = options.set;
    config.Zone = shared.timeZone;
    config.Started = shared.started;

    // Worked out once, with the abbreviation at the start, such as "the system's (CET)". It stays
    // the same when summer time begins during the run.
    const auto zoneName =
        options.settings.TimeZone.empty()
            ? Format("the system's ({})", config.Zone.AbbreviationAt(shared.started.Wall))
            : options.settings.TimeZone;
    config.Status = [this, zoneName] { return status(zoneName); };
    // Only ends the wait in serve, so the page can still get its answer. serveHome then fails with
    // errRestart, and main starts the program again.
    config.Restart = [this] {
        shared.running.Cancel(errRestart);
        return Result<void>();
    };

    auto& helper = *matter.helper;
    config.Helper = [&helper] { return helper.Snapshot(); };
    config.CallHook = [&helper](std::string_view token) { return helper.CallHook(token); };
    config.Cancel = [&helper](int timer) { return helper.Cancel(timer); };
    // Asks for the codes at each call, and an error goes on to the page.
    config.MatterCode = [this]() -> Result<ui::SetupCode> {
        TRY(const auto codes, shared.setup.Codes());
        return ui::SetupCode{codes.Manual, codes.QR};
    };
    config.PairCodes = &access.pairCodes;

    homekit.offer(config);
    // Without a search both functions stay unset.
    if (search != nullptr) {
        config.Discovered = [search] { return search->Snapshot(); };
        config.Scan = [search] { search->ScanNow(); };
    }
    if (updates) offerUpdates(config, *updates);
    return config;
}

// Put together anew at each call, so addresses, fabrics and a failure to save are current. Only
// the zone's name is fixed.
ui::Status webPage::status(const std::string& zoneName) const {
    ui::Status status{.Interface = shared.interface.Name,
                      .Port = static_cast<int>(shared.options.port),
                      .TimeZone = zoneName,
                      .Unsaved = matter.state->Failure(),
                      .API = access.apiAddress,
                      .Bridge = homekit.status(),
                      .BridgeFault = homekit.fault()};
    for (const auto& address : matter.responder->Addresses())
        status.Addrs.push_back(address.Text());
    for (const auto& fabric : matter.state->Now().Device.Fabrics) {
        status.Fabrics.push_back({fabric.Index, fabric.VendorID, fabric.Label});
    }
    return status;
}

}  // namespace tarnwel
