#include "base/text.h"
#include "cmd/tarnwel-server/home_server.h"

// The steps of the start that are taken for the web page.
namespace tarnwel {

Result<undo> homeServer::loadCertificate() {
    if (!hasPage()) return undo();
    auto loaded = webtls::Load(options.dir, net::HostName(), root.Time().Now().Wall);
    if (loaded) {
        certificate = *std::move(loaded);
    } else {
        logf(Format("{}; the web page is plain HTTP only", loaded.error()));
    }
    return undo();
}

Result<undo> homeServer::watchReleases() {
    if (hasPage()) updates = newUpdater(options, update::OwnSite(), logf);
    if (!updates) return undo();
    return runBeside("updates", [this](const Context& context) { updates->run(context); });
}

}  // namespace tarnwel
