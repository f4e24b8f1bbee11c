#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "homekit/hap/server.h"
#include "matter/mdns/service.h"

namespace tarnwel::bridge {

// What drivers need of the bridge that carries their devices. A device is known by its key: the
// driver's word, a colon and the device's own identity ("kasa:8006…").
class IDs {
public:
    virtual ~IDs() = default;

    // The accessory id of a device: the same for the life of the folder, never 0 or 1, never
    // reused.
    virtual uint64_t AID(const std::string& device) = 0;
    // The number of a block of 16 instance ids for one part of a device ("stream"): the service
    // takes 16 times the number, its characteristics those after it. From 1; never changes.
    virtual uint64_t Block(const std::string& device, const std::string& part) = 0;
    virtual Result<void> SetSetting(const std::string& name, int64_t value) = 0;
    virtual int64_t Setting(const std::string& name, int64_t otherwise) = 0;
};

// A HomeKit server with the record that keeps its ids over restarts: the main bridge, a child
// bridge or a camera, each in a folder of its own.
//
// Any thread may call it.
class Bridge final : public IDs {
public:
    // `clock` must outlive the bridge.
    static Result<std::unique_ptr<Bridge>> Open(const std::string& folder, const std::string& name,
                                                Clock& clock);

    ~Bridge() override;

    uint64_t AID(const std::string& device) override;
    uint64_t Block(const std::string& device, const std::string& part) override;
    Result<void> SetSetting(const std::string& name, int64_t value) override;
    int64_t Setting(const std::string& name, int64_t otherwise) override;
    std::string Key(uint64_t aid);  // the device that has this accessory id, or ""

    // Offers these behind a bridge accessory of our own. Fails while a new id can't be saved: Home
    // must never see an id that the next start doesn't know.
    Result<void> Publish(std::string_view version, std::vector<hap::AccessoryPtr> accessories);
    // Offers one accessory alone, as cameras are. The information service comes first.
    Result<void> PublishAccessory(const std::string& device, std::vector<hap::ServicePtr> services);

    std::string Instance() const;  // the name in the advertisement
    mdns::Service Service(uint16_t port) const;

private:
    struct record;

    Bridge(std::string folder, std::unique_ptr<hap::Server> server, std::unique_ptr<record> record);
    static Result<void> save(const std::string& folder, record& kept);
    void keep() REQUIRES(mutex);
    Result<void> unsaved();

    const std::string folder;

    Mutex mutex;  // also held while the file is written
    std::unique_ptr<record> kept GUARDED_BY(mutex);
    std::optional<Error> saveError GUARDED_BY(mutex);  // of the last new id

public:
    // Last, so that it ends first: it waits for the drivers' callbacks, which may use the above.
    const std::unique_ptr<hap::Server> Server;
};

// Gives the service the ids of its block, and its characteristics those after it. False when the
// block is no block or has no room.
bool NumberService(hap::Service& service, uint64_t block);

// Where the record of a camera that is an accessory of its own lies.
std::string CameraDir(std::string_view folder, std::string_view device);

}  // namespace tarnwel::bridge
