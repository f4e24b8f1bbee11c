#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "platform/json/record.h"

namespace tarnwel::snapshot {

// The helper's whole configuration and state: the JSON files of its state directory in one document
// that a person can keep and restore.
struct Snapshot {
    std::string Format;
    int Version = 0;
    std::string Name;    // the helper's
    std::string Helper;  // the program's version
    WallTime Created;
    std::map<std::string, Bytes> Files;  // by their paths in the state directory

    std::vector<std::string> Names() const;  // the paths, sorted
    size_t Fabrics() const;                  // how many Matter fabrics its helper belongs to
};
void Describe(json::Fields& fields, Snapshot& snapshot);

// Whether a file with this path in the state directory belongs in a snapshot.
bool Kept(std::string_view path);

// Of a state directory that is in use. `name` and `version` only tell people whose it is.
Result<Snapshot> Take(const std::string& stateFolder, const std::string& name,
                      const std::string& version, WallTime now);

// Reads an uploaded document: a snapshot, or the companion app's backup that holds one. Errors are
// sentences for the person who chose the file.
Result<Snapshot> Parse(ByteView upload);

}  // namespace tarnwel::snapshot
