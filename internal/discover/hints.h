#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace tarnwel::discover {

// Tells the maker of a device by what the device shows on the network. The first to claim a prefix
// or a service keeps it. An empty `driver` says that no driver supports the brand.
class Hints {
public:
    struct Brand {
        std::string Name;
        std::string Driver;
    };

    // `prefix` is the first three octets of hardware addresses: "1c:d1:d7".
    void AddBrand(std::string_view prefix, std::string_view brand, std::string_view driver);
    // `type` is a multicast DNS type such as "_shelly._tcp"; anything else is ignored.
    void AddService(std::string_view type, std::string_view brand, std::string_view driver);

    const Brand* OfMAC(std::string_view address) const;   // null when nobody claimed it
    const Brand* OfService(std::string_view word) const;  // "shelly"
    // The types to browse for: the standard ones, then the added ones.
    const std::vector<std::string>& Services() const { return services; }

private:
    std::map<std::string, Brand, std::less<>> macBrands;
    std::map<std::string, Brand, std::less<>> serviceBrands;
    std::vector<std::string> services = {"_hap._tcp",        "_matter._tcp",     "_matterc._udp",
                                         "_shelly._tcp",     "_esphomelib._tcp", "_hue._tcp",
                                         "_googlecast._tcp", "_airplay._tcp"};
};

}  // namespace tarnwel::discover
