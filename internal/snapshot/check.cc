/*
 * Decides whether a snapshot can be used and returns the first problem as an error. The header
 * fields, the number of files and the presence of setup.json are tested before any path or
 * content. One pass over the files then tests each path, the running total of octets and whether
 * the content parses. One pathCheck serves the whole pass, because it compares each path with
 * those added before.
 */
#include "internal/snapshot/check.h"

#include "base/text.h"

namespace tarnwel::snapshot {

namespace {

// Finds paths that can't exist side by side on every file system.
class pathCheck {
public:
    explicit pathCheck(const Snapshot& snapshot) : snapshot(snapshot) {}

    Result<void> Add(const std::string& path) {
        // Each round takes a longer prefix: "a/b/c.json" gives "a", "a/b" and, once find returns
        // npos, the whole path. So "A/x.json" and "a/y.json" are refused for their folders alone.
        for (size_t end = 0; end != path.npos;) {
            end = path.find('/', end + 1);
            const auto prefix = path.substr(0, end);
            const auto [seen, isNew] = spellings.emplace(LowerCaseUtf8(prefix), prefix);
            if (!isNew && seen->second != prefix) {
                return Error("the snapshot has case-aliased paths");
            }
            // Only a prefix before a slash is looked up, since the whole path is itself in Files.
            if (end != path.npos && snapshot.Files.contains(prefix)) {
                return Error("the snapshot has conflicting file and directory paths");
            }
        }
        return {};
    }

private:
    const Snapshot& snapshot;
    std::map<std::string, std::string> spellings;  // by lower-case path
};

Result<void> checkFiles(const Snapshot& snapshot) {
    pathCheck paths(snapshot);
    size_t octets = 0;
    for (const auto& [path, content] : snapshot.Files) {
        if (!Kept(path)) return Error("the snapshot names a file it can't hold: " + Quote(path));
        TRY(paths.Add(path));
        octets += content.size();
        if (octets > maxOctets) {
            return Errorf("the snapshot's files are over {} MiB", maxMegabytes);
        }
        if (!json::Parse(AsText(content))) return Error("the snapshot's " + path + " is damaged");
    }
    return {};
}

}  // namespace

Result<void> check(const Snapshot& snapshot) {
    if (snapshot.Format != helperFormat) return Error("that isn't a Pendrake Helper snapshot");
    if (snapshot.Version < 1) return Error("invalid helper snapshot version");
    if (snapshot.Version > 1) {
        return Error("that snapshot is from a newer helper; update this one first");
    }
    if (snapshot.Files.size() > maxFiles) return Error("the snapshot has too many files");
    if (!snapshot.Files.contains("setup.json")) {
        return Error("the snapshot has no setup.json, so it isn't a whole helper");
    }
    return checkFiles(snapshot);
}

}  // namespace tarnwel::snapshot
