/*
 * Turns what the update checker knows into the card that the web page shows, and asks the system
 * for an update by writing a file. newUpdater settles at construction whether this installation
 * gets a button or a command to paste; info later copies that fixed card and fills in the result
 * of the last check. run, state and now share one checker.
 */
#include "cmd/tarnwel-server/updater.h"

#include <chrono>

#include "base/text.h"
#include "cmd/tarnwel-server/version.h"
#include "platform/files/files.h"

namespace tarnwel {
namespace {

constexpr const char* watcher = "/etc/systemd/system/tarnwel-server-update.path";
constexpr auto firstLookAfter = std::chrono::seconds(60);

// Loads the saved settings again at every call, so a change made while the server runs counts at
// the next look. With nothing saved, the options given at the start decide.
bool checksUpdates(const options& options) {
    const auto saved = ui::LoadSettings(files::Join(options.dir, ui::SettingsFile));
    return (saved ? saved->Apply(options.settings, options.set).Values : options.settings)
        .CheckUpdates;
}

}  // namespace

updateWay updateHow(const std::string& stateFolder, bool hasWatcher, const update::Site& site) {
    updateWay way;
    // Both must hold for the button: the request goes into the state folder, so a server with
    // another folder gets the command below even when the watcher exists.
    if (hasWatcher && files::Clean(stateFolder) == "/var/lib/tarnwel-server") {
        way.Card.Button = true;
        way.Request = files::Join(stateFolder, updateRequest);
        return way;
    }
    way.Card.Steps =
        "On the computer the helper runs on, paste this into a terminal. It installs the new "
        "version and restarts the helper, and from then on the Update button here does it for you.";
    // front() requires at least one base.
    way.Card.Command = "curl -fsSL " + site.Bases.front() + "/install.sh | sh";
    return way;
}

std::unique_ptr<updater> newUpdater(const options& options, const update::Site& site, Logf logf) {
    if (!site.IsSet() || !options.group.empty()) return nullptr;
    auto client = update::Client::Of(site);
    if (!client) {
        logf("no update checks: {}", client.error());
        return nullptr;
    }
    auto way = updateHow(options.dir, files::Exists(watcher), site);
    // Keeps its own copy of the options, because the checker calls it long after this function has
    // returned.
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

// Call it only when canStart() is true, since otherwise no path was set. The content is the time
// in whole seconds and a line end.
Result<void> updater::start(WallTime now) const {
    return files::Write(way.Request, AsBytes(Format("{}\n", UnixSeconds(now))),
                        files::Rights::Private);
}

}  // namespace tarnwel
