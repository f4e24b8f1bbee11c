#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/lent.h"
#include "base/saver.h"
#include "homekit/hap/builder.h"
#include "internal/driver/driver.h"

// Each camera is paired separately, on a bridge of its own.
namespace tarnwel::driver {

// The camera's bridge, with the main bridge's setup code. `clock` must outlive it.
Result<std::unique_ptr<bridge::Bridge>> OpenCamera(const World& world, const SavedCamera& camera,
                                                   const Settings& settings, Clock& clock);

using CameraMaker = std::function<std::unique_ptr<Camera>(bridge::IDs&)>;

// Opens the camera's bridge, has `make` build the accessory with that bridge's ids, and adds both
// to `running`, which is published when all drivers have started. Home waits `pictureTimeout` for a
// picture. A failure leaves `running` unchanged, and closes and destroys an accessory that was
// made.
Result<Camera*> PublishCamera(const Env& env, Running& running, const SavedCamera& camera,
                              Duration pictureTimeout, const CameraMaker& make);

// Adds the part "doorbell", for hap::Press. It replaces the camera's `linked` services (its stream,
// microphone and speaker) as the primary service.
hap::ServicePtr AddDoorbell(hap::Builder& builder, const std::string& name,
                            std::vector<hap::ServicePtr> linked);

// The rest is for PublishCamera.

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
    void write(const std::string& id, const hap::Value& value) const;
    choices current() const;

    const std::string path;
    const Logf logf;
    std::map<std::string, choice> kept;  // by instance id
    choices saved;  // the content of the file; while it runs, only `saver` uses it

    Saver saver;
    Lent<hap::Watcher> self{*this};
};

}  // namespace tarnwel::driver
