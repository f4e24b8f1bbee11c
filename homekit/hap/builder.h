#pragma once

#include <string>
#include <vector>

#include "homekit/hap/makers.h"

namespace tarnwel::hap {

// Gives ids that stay the same over restarts: a home uses them to remember rooms, scenes and
// automations. A device has a key: the driver's word, a colon and the device's own identity
// ("mqtt:0a1b…").
class IDSource {
public:
    virtual ~IDSource() = default;

    // The accessory id of a device: never 0 or 1, never changed, never reused.
    virtual uint64_t AID(const std::string& device) = 0;
    // The number of a block of 16 instance ids for one part of a device ("stream"). The service
    // gets 16 times the number as its id, and its characteristics the ids after it. Numbers begin
    // at 1 and never change.
    virtual uint64_t Block(const std::string& device, const std::string& part) = 0;
};

// Builds the accessory of one device and gives it its ids:
//
//     hap::Builder lamp(ids, key, {.Name = name, .Manufacturer = "MQTT", .Serial = id});
//     lamp.AddPrimary("light", hap::service::Lightbulb, {hap::Name(name), on, brightness});
//     TRY(accessory, lamp.Build());
//
// A service keeps its ids as long as its part keeps its name. A characteristic keeps its id as long
// as it keeps its place in the service, so add new ones at the end. New parts get their blocks in
// the order in which they are added. Services may be changed until Build.
class Builder {
public:
    // Begins with the information service. `ids` must outlive the builder.
    Builder(IDSource& ids, std::string device, const Info& info);

    // Null characteristics are left out: the device doesn't have them.
    ServicePtr Add(const std::string& part, TypeCode type,
                   std::vector<CharacteristicPtr> characteristics);
    ServicePtr AddPrimary(const std::string& part, TypeCode type,
                          std::vector<CharacteristicPtr> characteristics);
    ServicePtr Add(const std::string& part, ServicePtr service);
    // Takes the part's block without adding a service.
    void Reserve(const std::string& part);

    // Both fail if a service has more than 15 characteristics, or if ids were edited by hand into
    // invalid ones.
    Result<AccessoryPtr> Build();
    // For an accessory that is published alone, such as a camera. It takes no accessory id.
    Result<std::vector<ServicePtr>> BuildServices();

private:
    struct placed {
        ServicePtr service;
        uint64_t block;
    };

    IDSource& ids;
    const std::string device;
    const ServicePtr information;
    std::vector<placed> parts;
};

// Gives the service the first id of the block, and its characteristics the ids after it.
Result<void> NumberService(Service& service, uint64_t block);

}  // namespace tarnwel::hap
