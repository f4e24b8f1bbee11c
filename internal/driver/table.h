#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/discover/hints.h"
#include "internal/driver/driver.h"

namespace tarnwel::driver {

inline constexpr ErrorKind ErrAbsent{"this version has no such driver"};

// The drivers that come first, by name; all others follow in the order of their brands.
using Order = std::vector<std::string_view>;
size_t Place(const Order& order, std::string_view name);  // the order's size if it isn't listed

struct Orders {
    Order Start;    // decides the order of the accessories
    Order Cameras;  // also the order of device pages
    Order Cards;    // may name "remove", the card that removes devices
    Order Removal;
    Order Accounts;  // the list of saved accounts on the page
    Order Files;     // may name "bridge", for the bridge's own files
    Order Names;     // in messages; the others follow by name
    Order Keys;      // in the accounts file; the others follow by name
};

// All drivers of the program: a value that is made once and handed down.
struct Table {
    std::vector<Driver> Drivers;
    // Those that this version lacks, with the Files that they may have left behind. Their names
    // stay reserved, and their saved lists are kept. Discovery knows their brands, but no card
    // offers them.
    std::vector<Driver> Absent;
    driver::Orders Orders;
    // Beginnings of hardware addresses, with the brand that discovery shows for each.
    std::vector<std::pair<std::string_view, std::string_view>> OtherBrands;

    const Driver* Find(std::string_view name) const;
    const Driver* FindAbsent(std::string_view name) const;
    std::vector<const Driver*> In(const Order& order) const;

    std::vector<std::string> Names() const;  // those allowed in "bridges.json" and "matter.json"
    discover::Hints Hints() const;
    void FillOurs(const accounts::Lists& accounts, discover::Ours& ours) const;

    // Uses the machine's files and network. `clock` must outlive it.
    World Open(const std::string& stateDir, Clock& clock, Logf logf, std::string dirArg = "") const;
};

}  // namespace tarnwel::driver
