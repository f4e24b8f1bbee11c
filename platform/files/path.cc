/*
 * Takes paths apart and joins them as text, and resolves them on the disk. Join, ParentOf, NameOf
 * and Clean don't touch the file system; RealPath does, and uses them for the part of a path that
 * doesn't exist. ParentOf and NameOf return views, mostly into the caller's text, which must
 * outlive them.
 */
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <filesystem>

#include "platform/files/files.h"

namespace tarnwel::files {

// An empty name leaves a slash at the end: "/a" and "" give "/a/", which IsWithin relies on.
std::string Join(std::string_view folder, std::string_view name) {
    if (folder.empty() || name.starts_with('/')) return std::string(name);
    std::string path(folder);
    if (!path.ends_with('/')) path += '/';
    return path += name;
}

namespace {

std::string_view withoutEnd(std::string_view path) {
    while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
    return path;
}

}  // namespace

std::string_view ParentOf(std::string_view path) {
    path = withoutEnd(path);
    const size_t slash = path.rfind('/');
    if (slash == path.npos) return ".";
    // The slash is kept until here so that the parent of "/a" is "/" and not empty; "/a/b/" gives
    // "/a".
    return withoutEnd(path.substr(0, slash + 1));
}

std::string_view NameOf(std::string_view path) {
    path = withoutEnd(path);
    // Without a slash rfind gives npos, and npos + 1 is 0, so the whole path is the name.
    return path == "/" ? path : path.substr(path.rfind('/') + 1);
}

std::string Clean(std::string_view path) {
    const auto clean = std::filesystem::path(path).lexically_normal().string();
    return clean.empty() ? "." : std::string(withoutEnd(clean));
}

Result<std::string> RealPath(const std::string& path) {
    char real[PATH_MAX];
    if (realpath(path.c_str(), real) != nullptr) return std::string(real);
    const int failure = errno;
    const std::string parent(ParentOf(path));
    // The parent equals the path at "/" and ".", which ends the recursion.
    if (failure != ENOENT || parent == path) return system::Failed("resolve " + path, failure);
    TRY(const auto above, RealPath(parent));
    return Clean(Join(above, NameOf(path)));
}

bool IsWithin(std::string_view path, std::string_view folder) {
    return path == folder || path.starts_with(Join(folder, ""));
}

Result<std::unique_ptr<ScratchFolder>> ScratchFolder::Make(std::string_view namePrefix) {
    const char* chosen = std::getenv("TMPDIR");
    auto path = Join(chosen == nullptr || *chosen == '\0' ? "/tmp" : chosen, namePrefix) + "XXXXXX";
    if (mkdtemp(path.data()) == nullptr) {
        const int failure = errno;
        return system::Failed("mkdir " + path, failure);
    }
    return std::unique_ptr<ScratchFolder>(new ScratchFolder(std::move(path)));
}

// The system cleans up what can't be removed here.
ScratchFolder::~ScratchFolder() { (void)RemoveTree(Path); }

}  // namespace tarnwel::files
