#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "homekit/hap/server.h"
#include "internal/bridge/ids.h"
#include "matter/mdns/service.h"

namespace tarnwel::bridge {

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

    // Offers these behind a bridge accessory of our own. New ids are saved first, all at once, and
    // it fails when that does: Home must never see an id that the next start doesn't know.
    Result<void> Publish(std::string_view version, std::vector<hap::AccessoryPtr> accessories);
    // Offers one accessory alone, as cameras are. The information service comes first.
    Result<void> PublishAccessory(const std::string& device, std::vector<hap::ServicePtr> services);

    std::string Instance() const;  // the name in the advertisement
    mdns::Service Service(uint16_t port) const;

private:
    struct record;

    Bridge(std::string folder, std::unique_ptr<hap::Server> server, std::unique_ptr<record> record);
    static Result<void> save(const std::string& folder, record& kept);
    Result<void> saveNewIDs();

    const std::string folder;

    Mutex mutex;  // also held while the file is written
    std::unique_ptr<record> kept GUARDED_BY(mutex);
    bool hasNewIDs GUARDED_BY(mutex) = false;  // that the file lacks

public:
    // Last, so that it ends first: it waits for the drivers' callbacks, which may use the above.
    const std::unique_ptr<hap::Server> Server;
};

// Where the record of a camera that is an accessory of its own lies.
std::string CameraDir(std::string_view folder, std::string_view device);

}  // namespace tarnwel::bridge
