#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/log.h"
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
    // Nothing when no release site is set. `isOn` tells whether the daily look is wanted now.
    static std::unique_ptr<updater> Make(const update::Site& site, const std::string& stateFolder,
                                         std::function<bool()> isOn, Logf logf);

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

}  // namespace tarnwel
