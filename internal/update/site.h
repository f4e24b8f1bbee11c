#pragma once

#include <string>
#include <vector>

namespace tarnwel::update {

// Where this program's releases lie and who signs them. Chosen when it is built; by default there
// is none, and it never looks for updates.
struct Site {
    std::vector<std::string> Bases;  // addresses, the first tried first
    std::vector<std::string> Keys;   // see ParseKeys
    std::string Page;                // the web page about this program

    bool IsSet() const { return !Bases.empty(); }
    std::string Host() const;  // of the first address, to be named to people
};

const Site& OwnSite();

}  // namespace tarnwel::update
