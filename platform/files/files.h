#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "platform/system/descriptor.h"
#include "platform/system/error.h"

// Files by path. Failures name what was tried and the path ("open /x/y: permission denied") and are
// told apart by their kinds: system::ErrNotFound, system::ErrExists.
namespace tarnwel::files {

inline constexpr ErrorKind ErrTooLarge{"file too large"};

// Everything in it; ErrTooLarge when it holds more than `max` octets.
Result<Bytes> Read(const std::string& path, size_t max = size_t{64} << 20);

// What Write does about the rights of a file that it replaces.
enum class Rights { Keep, Private };  // the earlier mode and, as the superuser, owner; or 0600

// Replaces the whole file in one step: whatever happens, the path holds the old content or the new,
// and after success the new one is on the disk. A new file has mode 0600; see also Owner.
Result<void> Write(const std::string& path, ByteView content, Rights rights = Rights::Keep);

// The same for a file that must not exist yet: with ErrExists the earlier one is unchanged. Of two
// who do this at once, one wins.
Result<void> Publish(const std::string& path, ByteView content, int mode = 0600);

// Writes over a file that exists and is no link; it keeps its owner and mode. A crash can leave it
// cut short.
Result<void> Overwrite(const std::string& path, ByteView content);

// Removes the temporary files that Write and Publish have left in a folder when they were killed,
// and no others. A missing folder has none.
enum class Depth { Folder, Tree };
Result<void> RemoveLeftovers(const std::string& folder, Depth depth);

// For a log that grows: what is written goes to its end. A file above `max` octets is emptied
// first, a missing one made with mode 0600.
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

// Whose a private file or folder is that the superuser makes. By default it is given to the owner
// of the folder that it is in: a command run with sudo must not lock the service out of its state.
enum class Owner { OfParent, Caller };

// With all its parents.
Result<void> MakeFolders(const std::string& path, int mode = 0700, Owner owner = Owner::OfParent);
Result<void> Rename(const std::string& from, const std::string& to);
Result<void> Remove(const std::string& path);       // a file or an empty folder
Result<void> RemoveTree(const std::string& path);   // nothing there is no error; enters no links
Result<void> FlushFolder(const std::string& path);  // its names, onto the disk

// "a/b" from "a" and "b"; `name` alone when it begins with a slash.
std::string Join(std::string_view folder, std::string_view name);
std::string_view ParentOf(std::string_view path);  // "." for a name alone
std::string_view NameOf(std::string_view path);    // its last part
// Without ".", "..", doubled slashes and one at the end, as far as the text alone tells.
std::string Clean(std::string_view path);

}  // namespace tarnwel::files
