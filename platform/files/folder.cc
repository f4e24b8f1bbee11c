/*
 * Carries out file work beneath an open folder in such a way that a link can't lead it elsewhere.
 * A path inside the folder first goes through place::Find, which walks it one descriptor at a time
 * and stops short of the last name; the caller then acts on that name relative to the parent it
 * got. Opening ends in the static open, which refuses a link as the last name. A place borrows the
 * number of the top descriptor, so the Folder must outlive it.
 */
#include "platform/files/folder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "base/text.h"
#include "platform/files/open.h"
#include "platform/system/stat.h"

namespace tarnwel::files {

using system::Descriptor;
using system::Failed;

namespace {

Error unsafe(std::string_view path) {
    return Error(Format("{}: {}", Quote(path), ErrUnsafe.Text), ErrUnsafe);
}

// The error of a failed open: a link may have caused it.
Error whyNotOpened(Error failure, int folder, const std::string& name, std::string_view path) {
    // The errno alone can't tell: with O_NOFOLLOW a link gives ELOOP, but with O_DIRECTORY as well
    // it gives ENOTDIR, just as a plain file does. If the second look finds no link, the first
    // failure stands.
    const auto there = lookAt(folder, name, false);
    if (there && there->What == Kind::Link) return unsafe(path);
    return failure;
}

}  // namespace

// The folder that holds the last name of a path, and that name. It is reached name by name, so no
// link on the way is followed, even if somebody puts it there meanwhile.
struct Folder::place {
    static Result<place> Find(const Folder& folder, std::string_view path, bool make, int mode = 0);

    int Parent() const { return held ? held.Number() : top; }
    Result<void> Enter(std::string_view path);

    int top;
    Descriptor held;
    std::string Name;  // "." for the folder itself
};

Result<Folder::place> Folder::place::Find(const Folder& folder, std::string_view path, bool make,
                                          int mode) {
    place at{folder.top.Number(), {}, "."};
    if (path.empty()) return at;
    // For "a/b/file" the second round enters "a" and the third enters "b", so the result holds "b"
    // open with the Name "file", which nobody has opened yet.
    for (const auto name : Split(path, '/')) {
        // An absolute path or a doubled slash yields an empty name. A zero octet would cut the
        // name short in c_str(), so that another name than the checked one would be used.
        if (name.empty() || name == "." || name == ".." || name.find('\0') != name.npos) {
            return unsafe(path);
        }
        TRY(at.Enter(path));
        at.Name = name;
        if (!make) continue;
        if (mkdirat(at.Parent(), at.Name.c_str(), static_cast<mode_t>(mode)) == 0) {
            // Changing the owner needs a real descriptor, as fchown refuses one made with O_PATH.
            TRY(const auto made, open(at, path, O_RDONLY | O_DIRECTORY));
            giveToFolderOwner(made.Number(), at.Parent());
        } else if (errno != EEXIST) {
            return Failed("mkdir " + std::string(path), errno);
        }
    }
    return at;
}

Result<void> Folder::place::Enter(std::string_view path) {
    if (Name == ".") return {};
    auto next = openAt(Parent(), Name, O_PATH | O_DIRECTORY | O_NOFOLLOW);
    if (!next) return whyNotOpened(std::move(next).error(), Parent(), Name, path);
    // The old parent is let go only now, because openAt and whyNotOpened still work relative to
    // it.
    held = *std::move(next);
    Name = ".";
    return {};
}

Result<Folder> Folder::Open(const std::string& path) {
    // Links in this path are followed, unlike those in paths beneath the folder.
    TRY(auto top, openAt(AT_FDCWD, path, O_PATH | O_DIRECTORY));
    return Folder(std::move(top));
}

Result<std::optional<Entry>> Folder::Look(std::string_view path) const {
    const auto at = place::Find(*this, path, false);
    // A failed walk becomes a failed look, so a missing parent also counts as "doesn't exist"
    // below.
    auto entry = at ? lookAt(at->Parent(), at->Name, false) : Result<Entry>(at.error());
    if (entry) return std::optional<Entry>(*std::move(entry));
    if (Is(entry.error(), system::ErrNotFound)) return std::optional<Entry>();
    return std::move(entry).error();
}

Result<Descriptor> Folder::open(std::string_view path, int flags) const {
    TRY(const auto at, place::Find(*this, path, false));
    return open(at, path, flags);
}

Result<Descriptor> Folder::open(const place& at, std::string_view path, int flags) {
    // O_NONBLOCK: a pipe that somebody put there must not block us.
    auto file = openAt(at.Parent(), at.Name, flags | O_NOFOLLOW | O_NONBLOCK, 0600);
    if (!file) return whyNotOpened(std::move(file).error(), at.Parent(), at.Name, path);
    // This asks the open descriptor, so a rename after the opening can't change the answer.
    TRY(const auto about, system::StatOpen(file->Number(), at.Name));
    if ((flags & O_DIRECTORY) == 0 && !S_ISREG(about.stx_mode)) {
        return Error(Format("{}: {}", Quote(path), ErrNotRegular.Text), ErrNotRegular);
    }
    return file;
}

Result<std::vector<Entry>> Folder::List(std::string_view path) const {
    TRY(auto folder, open(path, O_RDONLY | O_DIRECTORY));
    return listAll(std::move(folder), std::string(path));
}

Result<Bytes> Folder::Read(std::string_view path, size_t max) const {
    TRY(const auto file, open(path, O_RDONLY));
    return readAll(file.Number(), std::string(path), max);
}

Result<void> Folder::Write(std::string_view path, ByteView content) const {
    TRY(const auto at, place::Find(*this, path, false));
    // O_EXCL tells a new file from an existing one, so that only a file made here changes its
    // owner.
    auto file = open(at, path, O_WRONLY | O_CREAT | O_EXCL);
    if (file) giveToFolderOwner(file->Number(), at.Parent());
    if (!file && Is(file.error(), system::ErrExists)) file = open(at, path, O_WRONLY);
    if (!file) return file.error();
    const std::string name(path);
    if (ftruncate(file->Number(), 0) != 0) return Failed("truncate " + name, errno);
    // The mode is narrowed before the content is written, and exactly, whatever the umask was.
    if (fchmod(file->Number(), 0600) != 0) return Failed("chmod " + name, errno);
    return writeAll(file->Number(), name, content);
}

Result<void> Folder::MakeFolders(std::string_view path, int mode) const {
    TRY(auto at, place::Find(*this, path, true, mode));
    return at.Enter(path);  // what already existed may not be a folder
}

Result<void> Folder::Rename(std::string_view from, std::string_view to) const {
    TRY(const auto old, place::Find(*this, from, false));
    // Both walks are done before anything changes. An existing file at the new name is replaced,
    // and a link there is replaced itself, not its target.
    TRY(const auto next, place::Find(*this, to, false));
    if (renameat(old.Parent(), old.Name.c_str(), next.Parent(), next.Name.c_str()) == 0) return {};
    return Failed(Format("rename {} {}", from, to), errno);
}

Result<void> Folder::RemoveTree(std::string_view path) const {
    const auto at = place::Find(*this, path, false);
    if (!at) return Is(at.error(), system::ErrNotFound) ? Result<void>() : at.error();
    return removeTreeAt(at->Parent(), at->Name);
}

Result<void> Folder::Flush() const {
    // The top is held with O_PATH, which syncfs refuses, so the folder is opened again for
    // reading.
    TRY(const auto folder, open("", O_RDONLY | O_DIRECTORY));
    if (syncfs(folder.Number()) == 0) return {};
    return Failed("sync the file system", errno);
}

}  // namespace tarnwel::files
