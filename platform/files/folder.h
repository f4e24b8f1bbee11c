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

// An open folder, and what is beneath it: no path, link or rename by somebody else leads out of it.
// Paths are relative ("a/b.json"; "" is the folder itself), and a link anywhere on the way fails
// with ErrUnsafe.
class Folder {
public:
    static Result<Folder> Open(const std::string& path);

    // Nothing when it doesn't exist. The last name may be a link; it isn't followed.
    Result<std::optional<Entry>> Look(std::string_view path) const;
    Result<std::vector<Entry>> List(std::string_view path) const;  // by name, octet by octet

    // Only regular files, as the open file itself says; else ErrNotRegular.
    Result<Bytes> Read(std::string_view path, size_t max) const;
    // Writes in place. It is made with mode 0600, or emptied and given it. What the superuser makes
    // here belongs to the owner of the folder that it is in.
    Result<void> Write(std::string_view path, ByteView content) const;

    Result<void> MakeFolders(std::string_view path, int mode = 0700) const;  // with all its parents
    Result<void> Rename(std::string_view from, std::string_view to) const;
    Result<void> RemoveTree(std::string_view path) const;  // nothing there is no error
    // All that was written and renamed here, onto the disk: at once with whatever else waits for
    // that in the same file system, so it takes no longer for many files.
    Result<void> Flush() const;

private:
    struct place;
    Result<system::Descriptor> open(std::string_view path, int flags) const;
    static Result<system::Descriptor> open(const place& at, std::string_view path, int flags);
    explicit Folder(system::Descriptor top) : top(std::move(top)) {}

    system::Descriptor top;
};

}  // namespace tarnwel::files
