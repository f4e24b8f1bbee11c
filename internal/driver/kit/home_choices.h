#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/lent.h"
#include "base/log.h"
#include "base/saver.h"
#include "homekit/hap/accessory.h"

namespace tarnwel::driver {

// By instance id; switches are 0 or 1.
struct choices {
    std::map<std::string, int64_t> numbers;
    std::map<std::string, std::string> texts;

    bool operator==(const choices&) const = default;
};

// Keeps Home's choices for a camera over a restart: its switches, and how to record. No hub writes
// them again, so without this a camera that was switched off would be on, and one that recorded
// would not.
class HomeChoices final : hap::Watcher {
public:
    // Writes the saved values to the services, as Home would, and then saves every change, with
    // retries. Create it before the services are published, when they have their ids. Fails when
    // the file is damaged, since the camera may have been switched off.
    static Result<std::unique_ptr<HomeChoices>> Open(const std::string& folder,
                                                     const std::vector<hap::ServicePtr>& services,
                                                     Clock& clock, Logf logf);
    ~HomeChoices() override;

    // Writes the values from before any choice. Call it when Home has removed the camera.
    void Forget() const;

private:
    struct choice {
        hap::CharacteristicPtr of;
        hap::Value initial;
    };

    HomeChoices(std::string path, const std::vector<hap::ServicePtr>& services, const choices& from,
                Clock& clock, Logf logf);
    void Changed() override { saver.Save(); }
    void restore(const choices& from) const;
    void write(hap::Characteristic& to, const hap::Value& value) const;
    choices current() const;

    const std::string path;
    const Logf logf;
    std::map<std::string, choice> kept;  // by instance id
    choices saved;  // the content of the file; while it runs, only `saver` uses it

    Saver saver;
    Lent<hap::Watcher> self{*this};
};

}  // namespace tarnwel::driver
