#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/result.h"

namespace tarnwel::matterbridge {

// The endpoint numbers of all devices that were ever mirrored: "matter-ids.json". Controllers
// identify a device by its number. So a number is never given to another device, and a device gets
// a new one when its type changes.
class endpointNumbers {
public:
    struct identity {
        uint16_t endpoint = 0;
        std::string uniqueID;
    };
    struct record {
        uint16_t next = 0;
        std::map<std::string, uint16_t> endpoints;
        std::map<std::string, uint32_t> types;
        std::map<std::string, std::vector<uint16_t>> retired;  // oldest first

        bool operator==(const record&) const = default;
    };

    static Result<endpointNumbers> load(const std::string& folder);

    bool knows(const std::string& key) const { return now.endpoints.contains(key); }
    bool knowsAny() const { return !now.endpoints.empty(); }
    Result<identity> assign(const std::string& key, uint32_t deviceType, const Logf& logf);
    Result<void> save() const;  // if anything has changed
    // Whether its number was added after the file was loaded.
    bool isNew(const std::string& key) const;

private:
    endpointNumbers(std::string path, const record& stored);
    void retireIfUnfit(const std::string& key, uint32_t deviceType, const Logf& logf);

    std::string path;
    record stored;
    record now;
};

}  // namespace tarnwel::matterbridge
