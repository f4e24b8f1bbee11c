/*
 * Finds and reads the files of a snapshot in a directory, for the live state as well as for a
 * staged snapshot. readSnapshot asks inventory for the paths, reads each one through readRegular
 * within a shared size limit, and has check judge the result. The walk behind inventory works with
 * paths relative to `root`, because Kept and isIgnored judge those; beneath puts `root` in front
 * only to reach the disk.
 */
#include "internal/snapshot/state_folder.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::snapshot {

Mutex oneAtATime;

Result<files::Folder> openState(const std::string& path) {
    TRY(const auto entry, files::Look(path));
    if (entry.What != files::Kind::Folder) return Error("the state path is not a directory");
    return files::Folder::Open(path);
}

Result<std::optional<files::Entry>> inspect(const files::Folder& folder, std::string_view path) {
    for (size_t end = 0;;) {
        // Looks at every level in turn, for "a/b/c" at "a", "a/b" and "a/b/c", so that a link in
        // the middle is refused as well as one at the end.
        end = path.find('/', end + 1);
        TRY(auto entry, folder.Look(path.substr(0, end)));
        // A missing folder on the way also means that the path doesn't exist, which isn't an
        // error.
        if (!entry) return entry;
        if (entry->What != files::Kind::File && entry->What != files::Kind::Folder) {
            return Error("unsafe file type at " + Quote(path));
        }
        if (end == path.npos) return entry;
        if (entry->What != files::Kind::Folder) return Error("not a directory in " + Quote(path));
    }
}

Result<bool> regular(const files::Folder& folder, std::string_view path) {
    TRY(const auto entry, inspect(folder, path));
    if (entry && entry->What != files::Kind::File) {
        return Error("not a regular file: " + Quote(path));
    }
    return entry.has_value();
}

std::string beneath(std::string_view folder, std::string_view path) {
    std::string joined(folder);
    if (!folder.empty() && !path.empty()) joined += '/';
    return joined.append(path);
}

namespace {

// Keeps references to the folder and the root, so both must outlive it. Found is complete only if
// Enter succeeded.
class walk {
public:
    walk(const files::Folder& folder, const std::string& root, Reading reading)
        : folder(folder), root(root), reading(reading) {}

    Result<void> Enter(const std::string& path) {
        TRY(const auto entries, folder.List(beneath(root, path)));
        for (const auto& entry : entries) TRY(visit(beneath(path, entry.Name), entry));
        return {};
    }

    std::vector<std::string> Found;

private:
    Result<void> visit(const std::string& path, const files::Entry& entry) {
        // Comes before the look at the type, so a link with a hidden name or in the restore folder
        // doesn't stop a live snapshot. A staged one has no such exceptions.
        if (reading == Reading::Live && isIgnored(path, entry.Name)) return {};
        // Compares the whole path, so markers are accepted only at the top. They must be regular
        // files, and they don't go into Found.
        if (reading == Reading::Staged && std::ranges::count(markers, path) > 0) {
            TRY(regular(folder, beneath(root, path)));
            return {};
        }
        switch (entry.What) {
            // "hap.json" serves as the probe because it is allowed at every depth that Kept knows.
            // "bridge/bridges/abc" is entered, but "a/b/c" isn't. This also bounds the recursion,
            // as no path of five parts is kept.
            case files::Kind::Folder:
                // Enters a folder only if its files can belong in a snapshot.
                if (Kept(path + "/hap.json")) return Enter(path);
                return foreign("invalid snapshot directory");
            case files::Kind::Link: return Error("snapshot paths must not be symlinks");
            // Other kinds, such as sockets, come here too; if the name is one to keep, regular
            // refuses them.
            default: return visitFile(path);
        }
    }

    Result<void> visitFile(const std::string& path) {
        if (!Kept(path)) return foreign("invalid staged snapshot path");
        TRY(regular(folder, beneath(root, path)));
        if (Found.size() == maxFiles) return Error("the snapshot has too many files");
        Found.push_back(path);
        return {};
    }

    // The one difference for files that don't belong: live state skips them, a staged snapshot
    // fails.
    Result<void> foreign(const char* error) const {
        if (reading == Reading::Staged) return Error(error);
        return {};
    }

    static bool isIgnored(std::string_view path, std::string_view name) {
        const auto top = LowerCase(path.substr(0, path.find('/')));
        return name.starts_with('.') || top == "restore" || top == "before-restore" ||
               SameIgnoringCase(path, "ui.json");
    }

    const files::Folder& folder;
    const std::string& root;
    const Reading reading;
};

Result<Bytes> readRegular(const files::Folder& folder, const std::string& path, size_t max) {
    TRY(const bool exists, regular(folder, path));
    if (!exists) return Error("missing file: " + Quote(path));
    auto content = folder.Read(path, max);
    // Gives the limit its own sentence and keeps the original error as the cause.
    if (!content && Is(content.error(), files::ErrTooLarge)) {
        return Error("snapshot file size limit exceeded", content.error());
    }
    return content;
}

}  // namespace

Result<std::vector<std::string>> inventory(const files::Folder& folder, const std::string& root,
                                           Reading reading) {
    walk walk(folder, root, reading);
    TRY(walk.Enter(""));
    return std::move(walk.Found);
}

Result<Snapshot> readSnapshot(const files::Folder& folder, const std::string& root,
                              Reading reading) {
    TRY(const auto paths, inventory(folder, root, reading));
    Snapshot snapshot;
    snapshot.Format = helperFormat;
    snapshot.Version = 1;
    // What the files may still use. After one of 10 MiB, the next may have 6 MiB at most, so the
    // limit holds while reading and not only in check, and the subtraction can't go below zero.
    size_t left = maxOctets;
    for (const auto& path : paths) {
        TRY(auto content, readRegular(folder, beneath(root, path), left));
        left -= content.size();
        snapshot.Files.emplace(path, std::move(content));
    }
    // The walk judges each path alone. Only this finds a missing setup.json, names that differ in
    // case and content that isn't JSON.
    TRY(check(snapshot));
    return snapshot;
}

}  // namespace tarnwel::snapshot
