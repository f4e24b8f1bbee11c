#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "homekit/hap/builder.h"
#include "homekit/hap/server.h"
#include "platform/files/lock.h"
#include "platform/mdns/service.h"

namespace tarnwel::bridge {

// What drivers need from the bridge that carries their devices: ids for hap::Builder, and a few
// numbers that last over restarts. Any thread may call it.
class IDs : public hap::IDSource {
public:
    // A failure leaves the earlier value.
    virtual Result<void> SetSetting(const std::string& name, int64_t value) = 0;
    virtual int64_t Setting(const std::string& name, int64_t otherwise) = 0;
};

// A HomeKit server with the record that keeps its ids over restarts: the main bridge, a child
// bridge or a camera, each in a folder of its own.
//
// Any thread may call it.
class Bridge final : public IDs {
public:
    // The first Save stores the identity of a new bridge. Others that open the folder meanwhile
    // wait for it. `clock` must outlive the bridge.
    static Result<std::unique_ptr<Bridge>> Open(const std::string& folder, const std::string& name,
                                                Clock& clock);

    ~Bridge() override;

    uint64_t AID(const std::string& device) override;
    uint64_t Block(const std::string& device, const std::string& part) override;
    Result<void> SetSetting(const std::string& name, int64_t value) override;
    int64_t Setting(const std::string& name, int64_t otherwise) override;
    std::string Key(uint64_t aid);  // the device that has this accessory id, or ""

    void KeepOwner(const std::string& name);  // the next Save stores it for OwnerOf
    Result<void> Save();  // the identity, the ids and the owner, if any of them changed

    // Saves, then publishes these accessories behind a bridge accessory. With hap::ErrUnsaved, the
    // new ones are missing, since Home must never see an id that the next start doesn't know: call
    // it again when the disk may work.
    Result<void> Publish(std::string_view version, std::vector<hap::AccessoryPtr> accessories);
    // The same for a single accessory, such as a camera. The information service comes first. The
    // accessory is published even if the disk fails, since nobody can pair with a new one before
    // the disk works. Only the second step waits for the disk, so that many cameras can do it at
    // once.
    Result<void> PrepareAccessory(const std::string& device, std::vector<hap::ServicePtr> services);
    Result<void> PublishAccessory();
    hap::AccessoryPtr Accessory() const;  // the prepared one, or none

    std::string Instance() const;  // its name in the advertisement
    mdns::Service Service(uint16_t port) const;

private:
    struct record;

    Bridge(std::string folder, std::unique_ptr<hap::Server> server, std::unique_ptr<record> record,
           bool isNew, std::optional<files::Lock> making);
    Result<void> write() REQUIRES(mutex);
    void leaveOutUnsaved(std::vector<hap::AccessoryPtr>& accessories);

    const std::string folder;

    mutable Mutex mutex;  // also held while the file is written
    std::unique_ptr<record> kept GUARDED_BY(mutex);
    bool isUnsaved GUARDED_BY(mutex);  // `kept` differs from the file
    uint64_t firstUnsavedAID GUARDED_BY(mutex);
    std::optional<files::Lock> making GUARDED_BY(mutex);  // the folder, until it has an identity
    hap::AccessoryPtr prepared GUARDED_BY(mutex);

public:
    // Last, so that it is destroyed first: it waits for the drivers' callbacks, which may use the
    // above.
    const std::unique_ptr<hap::Server> Server;
};

// The name of the bridge that owns this folder; "" if none was saved.
std::string OwnerOf(const std::string& folder);

// The folder of a camera that is an accessory of its own.
std::string CameraDir(std::string_view folder, std::string_view device);

// A name for a folder: letters, digits and "-" stay, every other character becomes "-".
std::string plainName(std::string_view name);

// Removes all pairings of the bridges and cameras in this folder and below it. None may be open.
Result<void> ForgetHomes(const std::string& folder, Clock& clock);

}  // namespace tarnwel::bridge
