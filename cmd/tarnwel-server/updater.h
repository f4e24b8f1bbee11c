#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/log.h"
#include "cmd/tarnwel-server/options.h"
#include "internal/ui/update_info.h"
#include "internal/update/checker.h"
#include "internal/update/site.h"

namespace tarnwel {

struct updateWay {
    std::string Request;  // the file that asks the system for an update; "" when nobody watches it
    ui::UpdateInfo Card;  // what doesn't change in it
};

// How people update this installation. `hasWatcher` tells whether the system's service manager
// watches for requests.
updateWay updateHow(std::string_view system, const std::string& stateFolder,
                    const std::string& program, bool hasWatcher, const update::Site& site);

// What the running server knows about updates, for the web page. Any thread may call it.
class updater {
public:
    // `isOn` tells whether the daily look is wanted now.
    updater(update::Client client, std::string siteHost, updateWay way, std::function<bool()> isOn,
            Logf logf);

    void run(const Context& context);  // looks once a day until the context ends

    ui::UpdateInfo state() const;
    ui::UpdateInfo now(const Context& context);  // looks first
    bool canStart() const { return !way.Request.empty(); }
    Result<void> start(WallTime now) const;  // asks the system to update this program

private:
    ui::UpdateInfo info(const update::CheckState& known) const;

    const std::string siteHost;
    const updateWay way;
    update::Checker check;
};

// Nothing when no release site is set, or the desktop app updates this program (-group). Its daily
// look follows the saved settings as they are at that time.
std::unique_ptr<updater> newUpdater(const options& options, const update::Site& site, Logf logf);

}  // namespace tarnwel
