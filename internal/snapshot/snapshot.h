#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "platform/json/record.h"

namespace tarnwel::snapshot {

// The helper's whole configuration and state: one document with the JSON files of its state
// directory, which a person can keep and restore.
struct Snapshot {
    std::string Format;
    int Version = 0;
    std::string Name;    // the helper's name
    std::string Helper;  // the version of the program
    WallTime Created;
    std::map<std::string, Bytes> Files;  // by their paths in the state directory

    std::vector<std::string> Names() const;  // the paths, sorted
    size_t Fabrics() const;                  // how many Matter fabrics the helper belongs to
};
void Describe(json::Fields& fields, Snapshot& snapshot);

// Whether the file with this path in the state directory belongs in a snapshot.
bool Kept(std::string_view path);

// Takes a snapshot of a state directory, even while it is in use. `name` and `version` are only
// information for people.
Result<Snapshot> Take(const std::string& stateFolder, const std::string& name,
                      const std::string& version, WallTime now);

// Reads an uploaded document: a snapshot, or a backup of the companion app that contains one.
// Errors are sentences for the person who chose the file.
Result<Snapshot> Parse(ByteView upload);

}  // namespace tarnwel::snapshot
