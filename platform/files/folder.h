#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"
#include "platform/system/descriptor.h"

namespace tarnwel::files {

inline constexpr ErrorKind ErrUnsafe{"path leads through a link or out of its folder"};
inline constexpr ErrorKind ErrNotRegular{"not a regular file"};

// An open folder and everything beneath it. No path, link or rename by others can lead out of it.
// Paths are relative ("a/b.json"; "" is the folder itself), and a link anywhere on the way fails
// with ErrUnsafe.
class Folder {
public:
    static Result<Folder> Open(const std::string& path);

    // Nothing when it doesn't exist. The last name may be a link; it isn't followed.
    Result<std::optional<Entry>> Look(std::string_view path) const;
    Result<std::vector<Entry>> List(std::string_view path) const;  // by name, octet by octet

    // Reads only regular files; others are ErrNotRegular. The open file itself is checked, not its
    // path.
    Result<Bytes> Read(std::string_view path, size_t max) const;
    // Writes in place. A new file gets mode 0600, and so does an existing one, which is emptied
    // first. What the superuser makes here belongs to the owner of the folder around it.
    Result<void> Write(std::string_view path, ByteView content) const;

    Result<void> MakeFolders(std::string_view path, int mode = 0700) const;  // with all its parents
    Result<void> Rename(std::string_view from, std::string_view to) const;
    Result<void> RemoveTree(std::string_view path) const;  // a missing one is no error
    // Flushes all writes and renames in this folder to the disk. One call flushes the whole file
    // system, so many files take no longer than one.
    Result<void> Flush() const;

private:
    struct place;
    Result<system::Descriptor> open(std::string_view path, int flags) const;
    static Result<system::Descriptor> open(const place& at, std::string_view path, int flags);
    explicit Folder(system::Descriptor top) : top(std::move(top)) {}

    system::Descriptor top;
};

}  // namespace tarnwel::files
