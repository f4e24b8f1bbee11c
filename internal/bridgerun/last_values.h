#pragma once

#include <map>
#include <string>

#include "base/lent.h"
#include "base/saver.h"
#include "homekit/hap/accessory.h"
#include "internal/matterbridge/source.h"

namespace tarnwel::bridgerun {

// The accessories' last values, kept for the next start. There they stand until the devices speak:
// otherwise each start would tell homes that a lamp went off and on again, and run their rules.
class lastValues {
public:
    // If the file can't be read, nothing is known.
    lastValues(const std::string& folder, Clock& clock, Logf logf);

    // Gives the accessory its values of the last run, and follows it; with `only`, just its
    // services of this type. `folder` is its bridge's. Call it before the device can speak.
    void Follow(const std::string& folder, const hap::Accessory& accessory,
                hap::TypeCode only = {});

private:
    using values = std::map<std::string, double>;  // by bridge, accessory and characteristic

    struct watcher final : hap::Watcher {
        watcher(Saver& saver, Duration within) : saver(saver), within(within) {}
        void Changed() override { saver.Save(within); }

        Saver& saver;
        const Duration within;
        Lent<hap::Watcher> self{*this};
    };

    values current() const;

    const std::string path;
    const Logf logf;
    values last;   // of the runs before
    values saved;  // the content of the file; only `saver` uses it

    mutable Mutex mutex;
    std::map<std::string, hap::CharacteristicPtr> followed GUARDED_BY(mutex);

    Saver saver;  // saves the latest values at the end
    watcher states;
    watcher measurements;
};

// The devices that Matter showed last, with their last values: for a start without HomeKit. Fails
// as matterbridge::LastShown does.
Result<std::vector<matterbridge::Source>> LastShown(const std::string& folder, Clock& clock,
                                                    const Logf& logf);

}  // namespace tarnwel::bridgerun
