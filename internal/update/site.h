#pragma once

#include <string>
#include <vector>

namespace tarnwel::update {

// Where this program's releases are and who signs them. Both are set in the build. By default there
// is no site, and the program never looks for updates.
struct Site {
    std::vector<std::string> Bases;  // addresses, in the order of trying them
    std::vector<std::string> Keys;   // see ParseKeys
    std::string Page;                // the web page about this program

    bool IsSet() const { return !Bases.empty(); }
    std::string Host() const;  // the first address's host, for people
};

const Site& OwnSite();

}  // namespace tarnwel::update
