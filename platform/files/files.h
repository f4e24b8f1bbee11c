#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "platform/system/descriptor.h"
#include "platform/system/error.h"

// Files by path. Errors name the action and the path ("open /x/y: permission denied") and are told
// apart by their kinds: system::ErrNotFound, system::ErrExists.
namespace tarnwel::files {

inline constexpr ErrorKind ErrTooLarge{"file too large"};

// Reads the whole file; ErrTooLarge when it holds more than `max` octets.
Result<Bytes> Read(const std::string& path, size_t max = size_t{64} << 20);

// Which rights Write gives to a file that it replaces.
enum class Rights { Keep, Private };  // the earlier mode (and owner, as the superuser); or 0600

// Replaces the whole file in one step. After a crash the path holds either the old content or the
// new; after success the new content is on the disk. A new file has mode 0600; see also Owner.
Result<void> Write(const std::string& path, ByteView content, Rights rights = Rights::Keep);

// The same for a file that must not exist yet; with ErrExists the existing one is unchanged. If two
// callers do this at once, one wins.
Result<void> Publish(const std::string& path, ByteView content, int mode = 0600);

// Writes over an existing file that is no link. It keeps its owner and mode. A crash can leave it
// cut short.
Result<void> Overwrite(const std::string& path, ByteView content);

// Removes the temporary files that killed programs have left in a folder during Write and Publish,
// and no others. A missing folder has none.
enum class Depth { Folder, Tree };
Result<void> RemoveLeftovers(const std::string& folder, Depth depth);

// Opens a log file to append to. A file above `max` octets is emptied first; a missing one is made
// with mode 0600.
Result<system::Descriptor> OpenLog(const std::string& path, size_t max, int mode = 0600);

enum class Kind { File, Folder, Link, Other };

struct Entry {
    std::string Name;
    Kind What = Kind::Other;
    uint64_t Size = 0;
    WallTime Modified;
};

Result<Entry> Look(const std::string& path);  // follows links; ErrNotFound
bool Exists(const std::string& path);
Result<std::vector<Entry>> List(const std::string& folder);  // by name, octet by octet

// Who owns a private file or folder that the superuser makes. By default that is the owner of the
// folder around it: a command run with sudo must not lock the service out of its state.
enum class Owner { OfParent, Caller };

// Makes the folder and all its parents.
Result<void> MakeFolders(const std::string& path, int mode = 0700, Owner owner = Owner::OfParent);
Result<void> Rename(const std::string& from, const std::string& to);
Result<void> Remove(const std::string& path);       // a file or an empty folder
Result<void> RemoveTree(const std::string& path);   // a missing one is no error; follows no links
Result<void> FlushFolder(const std::string& path);  // flushes the folder's names to the disk

// "a/b" from "a" and "b"; `name` alone when it begins with a slash.
std::string Join(std::string_view folder, std::string_view name);
std::string_view ParentOf(std::string_view path);  // "." for a name alone
std::string_view NameOf(std::string_view path);    // its last part
// Removes ".", "..", doubled slashes and one at the end, by the text alone.
std::string Clean(std::string_view path);

// The absolute path without links, "." and "..". The end of the path need not exist.
Result<std::string> RealPath(const std::string& path);

// Whether `path` is that folder or lies beneath it. Both are real paths.
bool IsWithin(std::string_view path, std::string_view folder);

// A new private folder in the system's temporary folder. The destructor removes it with all its
// content.
class ScratchFolder {
public:
    static Result<std::unique_ptr<ScratchFolder>> Make(std::string_view namePrefix);
    ~ScratchFolder();
    ScratchFolder(const ScratchFolder&) = delete;
    ScratchFolder& operator=(const ScratchFolder&) = delete;

    const std::string Path;

private:
    explicit ScratchFolder(std::string path) : Path(std::move(path)) {}
};

}  // namespace tarnwel::files
