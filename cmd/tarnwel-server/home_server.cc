#include "cmd/tarnwel-server/home_server.h"

#include <atomic>
#include <functional>
#include <optional>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "base/worker.h"
#include "cmd/tarnwel-server/home_web.h"
#include "cmd/tarnwel-server/page_command.h"
#include "cmd/tarnwel-server/version.h"
#include "platform/http/client.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

// Calls a function at the end of its block.
struct atEnd {
    const std::function<void()> Do;
    ~atEnd() { Do(); }
};

void announce(const core& shared, const matterSide& matter) {
    const auto& options = shared.options;
    const auto& settings = options.settings;
    shared.logf("{} {}: {} timers, {} alerts, {} date ranges", settings.Name, programVersion,
                settings.Timers, settings.Alerts, settings.Dates);
    std::vector<std::string> addresses;
    for (const auto& address : matter.responder->Addresses()) addresses.push_back(address.Text());
    const auto where =
        Format("on {} {}, UDP port {}", shared.interface.Name, ListText(addresses), options.port);
    if (matter.node->Device().Commissioned()) {
        shared.logf("paired; serving " + where);
    } else {
        shared.logf("ready to pair {}; tarnwel-server -pin{} shows the QR code", where,
                    dirArgument(options.dir));
    }
}

// The parts of the server, in the order of their start. Each uses only those above it. They end in
// reverse order when `running` ends, or when one of them can't start.
Result<void> serve(Scope& running, const options& given, ui::Logs& logs, const Logf& logf) {
    core shared(running, given, logf);
    TRY(shared.Open());
    const auto& root = shared.root;
    const auto& settings = shared.options.settings;
    const Worker heap(root, "heap", process::KeepHeapTrimmed);

    webAccess access;
    TRY(access.Open(shared));
    matterSide matter(shared, access);
    TRY(matter.Open());
    auto& node = *matter.node;
    auto& helper = *matter.helper;
    const homekitSide homekit(shared, matter);

    // Only now the node answers, since a hub forgets devices that are missing. It ends after
    // everything that reports through it.
    const Thread answering("matter", [&] {
        if (homekit.lacksMirrored) return;
        const auto settle = [&](const Context& context) { homekit.awaitDevices(context); };
        if (const auto ended = node.Serve(settle); !ended) running.Cancel(ended.error());
    });
    const atEnd closeNode{[&] { node.Close(); }};
    const Worker clock(root, "helper", [&](const Context& context) { helper.Run(context); });
    const Worker weather(root, "weather", [&](const Context& context) {
        if (settings.Weather > 0) helper.RunWeather(context, *http::NewClient());
    });

    const auto search = searchNetwork(shared);
    const auto api = serveApi(shared, access, helper, search.get());
    TRY(matter.responder->Start());
    const atEnd sendGoodbyes{[&] { matter.responder->Close(); }};
    std::optional<webPage> page;
    if (shared.hasPage()) page.emplace(shared, access, matter, homekit, logs, search.get());

    announce(shared, matter);
    return Signal().Wait(running);
}

}  // namespace

Result<void> serveHome(const Context& root, const options& options, ui::Logs& logs,
                       const Logf& logf) {
    Scope running(root);
    std::atomic<bool> toldToStop = false;
    const process::StopSignals signals([&] {
        toldToStop = true;
        running.Cancel(errStopped);
    });
    auto ended = serve(running, options, logs, logf);
    if (ended || Is(ended.error(), errStopped)) return {};
    // A stop signal overrides a pending restart.
    if (toldToStop && Is(ended.error(), errRestart)) return {};
    return ended;
}

}  // namespace tarnwel
