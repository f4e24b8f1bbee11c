#include "base/text.h"
#include "platform/files/files.h"

namespace tarnwel::files {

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
    return withoutEnd(path.substr(0, slash + 1));
}

std::string_view NameOf(std::string_view path) {
    path = withoutEnd(path);
    return path == "/" ? path : path.substr(path.rfind('/') + 1);
}

std::string Clean(std::string_view path) {
    const bool rooted = path.starts_with('/');
    std::vector<std::string_view> parts;
    for (const auto part : Split(path, '/')) {
        if (part.empty() || part == ".") continue;
        const bool leavesOne = part == ".." && !parts.empty() && parts.back() != "..";
        if (leavesOne) {
            parts.pop_back();
        } else if (part != ".." || !rooted) {
            parts.push_back(part);
        }
    }
    std::string clean = rooted ? "/" : "";
    for (const auto part : parts) clean = Join(clean, part);
    return clean.empty() ? "." : clean;
}

}  // namespace tarnwel::files
