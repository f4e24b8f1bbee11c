#include "cmd/tarnwel-server/updater.h"

#include <chrono>

#include "base/text.h"
#include "cmd/tarnwel-server/version.h"
#include "platform/files/files.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

constexpr const char* watcher = "/etc/systemd/system/tarnwel-server-update.path";
constexpr auto firstLookAfter = std::chrono::seconds(60);

bool checksUpdates(const options& options) {
    const auto saved = ui::LoadSettings(files::Join(options.dir, ui::SettingsFile));
    return (saved ? saved->Apply(options.settings, options.set).Values : options.settings)
        .CheckUpdates;
}

}  // namespace

updateWay updateHow(std::string_view system, const std::string& stateFolder,
                    const std::string& program, bool hasWatcher, const update::Site& site) {
    const auto install = "curl -fsSL " + site.Bases.front() + "/install.sh | sh";
    updateWay way;
    auto& card = way.Card;
    if (system == "linux") {
        if (hasWatcher && files::Clean(stateFolder) == "/var/lib/tarnwel-server") {
            card.Button = true;
            way.Request = files::Join(stateFolder, updateRequest);
            return way;
        }
        card.Steps =
            "On the computer the helper runs on, paste this into a terminal. It installs the new "
            "version and restarts the helper, and from then on the Update button here does it for "
            "you.";
        card.Command = install;
        return way;
    }
    card.Link = site.Page;
    card.LinkText = "Download it";
    if (system == "darwin") {
        card.Steps =
            "On the Mac the helper runs on, download the new installer and open it, or paste the "
            "command below into Terminal. Either way the helper keeps its homes and settings.";
        card.LinkText = "Get the Mac installer";
        card.Command = install;
    } else if (system == "windows") {
        card.Steps =
            "Download the new version for Windows, stop the Tarnwel Helper task, put the new "
            "tarnwel-server.exe over the old one at " +
            program + ", then start the task again.";
    } else {
        card.Steps =
            "Download the new version for this computer and put it in place of the old one.";
    }
    return way;
}

std::unique_ptr<updater> newUpdater(const options& options, const update::Site& site, Logf logf) {
    if (!site.IsSet() || !options.group.empty()) return nullptr;
    auto client = update::Client::Of(site);
    if (!client) {
        logf("no update checks: {}", client.error());
        return nullptr;
    }
    auto way = updateHow("linux", options.dir, process::OwnPath().value_or(""),
                         files::Exists(watcher), site);
    const auto isOn = [options] { return checksUpdates(options); };
    return std::make_unique<updater>(*std::move(client), site.Host(), std::move(way), isOn,
                                     std::move(logf));
}

updater::updater(update::Client client, std::string siteHost, updateWay way,
                 std::function<bool()> isOn, Logf logf)
    : siteHost(std::move(siteHost)),
      way(std::move(way)),
      check(std::move(client), {.Current = std::string(programVersion),
                                .On = std::move(isOn),
                                .Logf = std::move(logf)}) {}

void updater::run(const Context& context) { check.Run(context, firstLookAfter); }

ui::UpdateInfo updater::info(const update::CheckState& known) const {
    auto card = way.Card;
    card.Current = known.Current;
    card.Latest = known.Latest;
    card.Newer = known.Newer;
    card.Checked = known.Checked;
    if (known.Err) card.Err = Format("{} didn't answer ({}).", siteHost, *known.Err);
    return card;
}

ui::UpdateInfo updater::state() const { return info(check.State()); }

ui::UpdateInfo updater::now(const Context& context) { return info(check.Check(context)); }

Result<void> updater::start(WallTime now) const {
    return files::Write(way.Request, AsBytes(Format("{}\n", UnixSeconds(now))),
                        files::Rights::Private);
}

}  // namespace tarnwel
