#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/options.h"
#include "cmd/tarnwel-server/options.h"
#include "internal/ui/status.h"
#include "internal/update/checker.h"
#include "internal/update/site.h"

namespace tarnwel {

struct updateWay {
    // The path of a file that asks the system's service manager for an update; "" when nothing
    // watches for it.
    std::string Request;
    ui::UpdateInfo Card;  // the constant part of the page's card
};

// The way to update this installation. `hasWatcher` tells whether the system's service manager
// watches for requests.
updateWay updateHow(const std::string& stateFolder, bool hasWatcher, const update::Site& site);

// The server's knowledge about updates, for the web page. Any thread may call it.
class updater {
public:
    // `isOn` tells whether the daily check is currently enabled.
    updater(update::Client client, std::string siteHost, updateWay way, std::function<bool()> isOn,
            Logf logf);

    void run(const Context& context);  // checks once a day until the context ends

    ui::UpdateInfo state() const;
    ui::UpdateInfo now(const Context& context);  // checks first
    bool canStart() const { return !way.Request.empty(); }
    Result<void> start(WallTime now) const;  // asks the system to update this program

private:
    ui::UpdateInfo info(const update::CheckState& known) const;

    const std::string siteHost;
    const updateWay way;
    update::Checker check;
};

// Gives null when no release site is set, or when the desktop app updates this program (-group).
// The daily check follows the currently saved settings.
std::unique_ptr<updater> newUpdater(const options& options, const update::Site& site, Logf logf);

// "tarnwel-server update": installs the newest release, or only checks for one.
Result<void> runUpdate(const Context& context, const update::Site& site,
                       const std::vector<std::string>& arguments, const Options::Print& print);

}  // namespace tarnwel
