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
class lastValues final : hap::Watcher {
public:
    // If the file can't be read, nothing is known.
    lastValues(const std::string& folder, Clock& clock, Logf logf);
    ~lastValues() override;  // saves the latest values

    // Gives the accessory its values of the last run, and follows it. `bridge` tells its bridge
    // from the others. Call it before the device can speak.
    void Follow(const std::string& bridge, const hap::AccessoryPtr& accessory);

private:
    using values = std::map<std::string, double>;  // by bridge, accessory and characteristic

    void Changed() override;
    values current() const;

    const std::string path;
    const Logf logf;
    values last;   // of the runs before
    values saved;  // the content of the file; only `saver` uses it

    mutable Mutex mutex;
    std::map<std::string, hap::CharacteristicPtr> followed GUARDED_BY(mutex);

    Saver saver;
    Lent<hap::Watcher> self{*this};
};

// The devices that Matter showed last, with their last values: for a start without HomeKit. Fails
// as matterbridge::LastShown does.
Result<std::vector<matterbridge::Source>> LastShown(const std::string& folder, Clock& clock,
                                                    const Logf& logf);

}  // namespace tarnwel::bridgerun
