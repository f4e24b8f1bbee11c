/*
 * Resolves paths, compares them, and makes scratch folders that live as long as their object.
 * RealPath climbs to the nearest parent that exists and then adds the missing names again: if
 * "/tmp" exists and "x" doesn't, "/tmp/x/y" takes three calls.
 */
#include "platform/files/place.h"

#include <cerrno>
#include <climits>
#include <cstdlib>

#include "platform/files/files.h"

namespace tarnwel::files {

Result<std::string> RealPath(const std::string& path) {
    char real[PATH_MAX];
    if (realpath(path.c_str(), real) != nullptr) return std::string(real);
    const int failure = errno;
    const std::string parent(ParentOf(path));
    if (failure != ENOENT || parent == path) return system::Failed("resolve " + path, failure);
    TRY(const auto above, RealPath(parent));
    return Clean(Join(above, NameOf(path)));
}

bool IsWithin(std::string_view path, std::string_view folder) {
    // The slash that Join adds keeps "/a/bc" out of "/a/b".
    return path == folder || path.starts_with(Join(folder, ""));
}

Result<std::unique_ptr<ScratchFolder>> ScratchFolder::Make(std::string_view namePrefix) {
    const char* chosen = std::getenv("TMPDIR");
    auto path = Join(chosen == nullptr || *chosen == '\0' ? "/tmp" : chosen, namePrefix) + "XXXXXX";
    // mkdtemp writes the chosen name over the six X in `path` itself.
    if (mkdtemp(path.data()) == nullptr) {
        const int failure = errno;
        return system::Failed("mkdir " + path, failure);
    }
    return std::unique_ptr<ScratchFolder>(new ScratchFolder(std::move(path)));
}

// The system cleans up what can't be removed here.
ScratchFolder::~ScratchFolder() { (void)RemoveTree(Path); }

}  // namespace tarnwel::files
