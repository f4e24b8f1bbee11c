/*
 * Gives new content to paths, and lists, makes and removes files and folders. Write and Publish
 * fill a locked temporary file beside the target, finish it, and only then give it the final name:
 * by a rename, which replaces, or by a link, which refuses a taken name. Both name changes go
 * through the parent's descriptor from the start, and the folder is flushed last. RemoveLeftovers
 * tells the temporary files of killed programs by their names and by the lock that a living writer
 * still holds.
 */
#include "platform/files/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/random.h>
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

Result<Bytes> Read(const std::string& path, size_t max) {
    TRY(const auto file, openAt(AT_FDCWD, path, O_RDONLY));
    return readAll(file.Number(), path, max);
}

namespace {

constexpr size_t randomOctets = 8;

std::string nameOf(std::string_view path) { return std::string(NameOf(path)); }

// ".state.json-0123456789abcdef"
bool isTemporaryName(std::string_view name) {
    // The last dash counts, since the target's own name may hold dashes and the hex digits hold
    // none. Without the npos check, dash + 1 would wrap to 0 and the whole name would pass as the
    // digits.
    const size_t dash = name.rfind('-');
    if (!name.starts_with('.') || dash == name.npos) return false;
    const auto random = name.substr(dash + 1);
    return random.size() == 2 * randomOctets &&
           random.find_first_not_of("0123456789abcdef") == random.npos;
}

// A new file beside another one, with a unique name. The destructor removes it unless it was
// renamed. It is locked meanwhile, to tell it from a leftover.
class temporary {
public:
    static Result<temporary> Make(const std::string& beside) {
        while (true) {
            uint8_t random[randomOctets];
            if (getrandom(random, sizeof random, 0) != sizeof random) continue;
            const std::string name = Format(".{}-{}", NameOf(beside), Hex(random));
            std::string path = Join(ParentOf(beside), name);
            TRY(auto parent, openParent(path));
            auto file = createIn(parent.Number(), path, O_WRONLY);
            if (file) return temporary(std::move(path), std::move(parent), *std::move(file));
            if (!Is(file.error(), system::ErrExists)) return std::move(file).error();
        }
    }
    // Runs after a failed step, and also after a finished Publish, whose content lives on under
    // the linked name. Path is empty once the file was renamed or moved to another object.
    ~temporary() {
        if (!Path.empty()) unlinkat(Parent.Number(), nameOf(Path).c_str(), 0);
    }
    // Path is exchanged, not just moved: a moved-from string need not be empty, and the old
    // object's destructor would then unlink the file.
    temporary(temporary&& other) noexcept
        : Path(std::exchange(other.Path, "")),
          Parent(std::move(other.Parent)),
          File(std::move(other.File)),
          lock(std::move(other.lock)) {}

    // Both names stay in the folder where the file was made, wherever `path` may lead by now.
    Result<void> RenameTo(const std::string& path) {
        const int in = Parent.Number();
        if (renameat(in, nameOf(Path).c_str(), in, nameOf(path).c_str()) != 0) {
            return Failed(Format("rename {} {}", Path, path), errno);
        }
        Path.clear();
        return {};
    }
    // linkat fails with EEXIST where the name is taken, so only one of several callers can win.
    // Path stays set, and the destructor drops the temporary name.
    Result<void> LinkAs(const std::string& path) const {
        const int in = Parent.Number();
        if (linkat(in, nameOf(Path).c_str(), in, nameOf(path).c_str(), 0) == 0) return {};
        return Failed(Format("link {} {}", Path, path), errno);
    }

    std::string Path;
    Descriptor Parent;
    Descriptor File;

private:
    // The lock belongs to the open file that both descriptors share, so it holds until the last of
    // them is closed, at the latest when the program dies. File must stay declared before lock,
    // which is duplicated from it.
    temporary(std::string path, Descriptor parent, Descriptor file)
        : Path(std::move(path)),
          Parent(std::move(parent)),
          File(std::move(file)),
          lock(fcntl(File.Number(), F_DUPFD_CLOEXEC, 0)) {
        flock(lock.Number(), LOCK_EX | LOCK_NB);  // file systems without locks work too
    }

    Descriptor lock;  // a second descriptor, since File is closed before the rename
};

// A writer's exclusive lock makes the shared one fail with EWOULDBLOCK. O_NONBLOCK keeps the open
// from waiting on a pipe of that name.
bool isBeingWritten(const std::string& path) {
    const auto file = openAt(AT_FDCWD, path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    return file && flock(file->Number(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

bool isPrivate(int mode) { return (mode & 077) == 0; }

Result<void> setMode(const temporary& file, mode_t mode) {
    if (fchmod(file.File.Number(), mode) == 0) return {};
    return Failed("chmod " + file.Path, errno);
}

// Gives the new file the mode of the earlier one and, if this program may, its owner.
Result<void> keepRights(const temporary& file, const struct statx& earlier) {
    const bool own = earlier.stx_uid == geteuid() && earlier.stx_gid == getegid();
    if (!own && geteuid() == 0 &&
        fchown(file.File.Number(), earlier.stx_uid, earlier.stx_gid) != 0) {
        return Failed("chown " + file.Path, errno);
    }
    // The mode comes after the owner, since chown can clear the set-user-ID and set-group-ID bits.
    // The mask drops the file type: 0100644 becomes 0644.
    return setMode(file, earlier.stx_mode & 07777);
}

}  // namespace

Result<void> Write(const std::string& path, ByteView content, Rights rights) {
    TRY(auto file, temporary::Make(path));
    // A link is replaced; the rights of its target don't count.
    const auto earlier = system::Stat(nameOf(path), file.Parent.Number(), AT_SYMLINK_NOFOLLOW);
    // A missing path, a link or a folder takes the other branch and gets 0600. Either way the
    // rights are set before the content goes in.
    if (rights == Rights::Keep && earlier && S_ISREG(earlier->stx_mode)) {
        TRY(keepRights(file, *earlier));
    } else {
        giveToFolderOwner(file.File.Number(), file.Parent.Number());
        TRY(setMode(file, 0600));
    }
    TRY(writeAll(file.File.Number(), file.Path, content));
    TRY(finish(file.File, file.Path));
    TRY(file.RenameTo(path));
    // Without this a crash could undo the rename. An error here comes when the path already has
    // the new content.
    return FlushFolder(std::string(ParentOf(path)));
}

Result<void> Publish(const std::string& path, ByteView content, int mode) {
    {
        // The inner block destroys the temporary before the flush, so the folder is flushed with
        // the final name in it and the temporary one gone.
        TRY(auto file, temporary::Make(path));
        if (isPrivate(mode)) giveToFolderOwner(file.File.Number(), file.Parent.Number());
        TRY(setMode(file, static_cast<mode_t>(mode)));
        TRY(writeAll(file.File.Number(), file.Path, content));
        TRY(finish(file.File, file.Path));
        TRY(file.LinkAs(path));
    }
    return FlushFolder(std::string(ParentOf(path)));
}

Result<void> Overwrite(const std::string& path, ByteView content) {
    TRY(auto file, openAt(AT_FDCWD, path, O_WRONLY | O_TRUNC | O_NOFOLLOW));
    TRY(writeAll(file.Number(), path, content));
    return finish(file, path);
}

Result<void> RemoveLeftovers(const std::string& folder, Depth depth) {
    if (!Exists(folder)) return {};
    TRY(const auto entries, List(folder));
    for (const auto& entry : entries) {
        const auto path = Join(folder, entry.Name);
        if (entry.What == Kind::Folder && depth == Depth::Tree) TRY(RemoveLeftovers(path, depth));
        if (entry.What != Kind::File || !isTemporaryName(entry.Name)) continue;
        if (!isBeingWritten(path)) TRY(RemoveTree(path));
    }
    return {};
}

Result<Descriptor> OpenLog(const std::string& path, size_t max, int mode) {
    TRY(auto file, openAt(AT_FDCWD, path, O_WRONLY | O_APPEND | O_CREAT, mode));
    TRY(const auto about, system::StatOpen(file.Number(), path));
    // The size is checked only here, so a log may outgrow max until it is opened again. With
    // O_APPEND the next write starts at the new end, 0.
    if (about.stx_size > max && ftruncate(file.Number(), 0) != 0) {
        return Failed("truncate " + path, errno);
    }
    return file;
}

Result<Entry> Look(const std::string& path) { return lookAt(AT_FDCWD, path, true); }

bool Exists(const std::string& path) { return Look(path).has_value(); }

Result<std::vector<Entry>> List(const std::string& folder) {
    TRY(auto opened, openAt(AT_FDCWD, folder, O_RDONLY | O_DIRECTORY));
    return listAll(std::move(opened), folder);
}

Result<void> MakeFolders(const std::string& path, int mode, Owner owner) {
    const std::string above(ParentOf(path));
    const auto name = nameOf(path);
    // Parents come first: "a/b/c" recurses to "a", whose parent "." exists, then a, a/b and a/b/c
    // are made in turn. "/" is its own parent and ends the recursion.
    if (above != path && !Exists(above)) TRY(MakeFolders(above, mode, owner));
    const auto isThere = [&] {
        const auto there = Look(path);
        return there && there->What == Kind::Folder;
    };
    if (isThere()) return {};

    const auto parent = openParent(path);
    if (!parent) return Failed("mkdir " + path, As<system::Failure>(parent.error())->Number);
    if (mkdirat(parent->Number(), name.c_str(), static_cast<mode_t>(mode)) != 0) {
        // Saved first, since the calls in isThere may change errno.
        const int failure = errno;
        if (isThere()) return {};  // another program was faster
        return Failed("mkdir " + path, failure);
    }
    if (owner == Owner::OfParent && isPrivate(mode)) {
        // The owner is changed through a descriptor opened from the same parent, and a link put in
        // the folder's place is refused.
        TRY(const auto made, openAt(parent->Number(), name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW));
        giveToFolderOwner(made.Number(), parent->Number());
    }
    return FlushFolder(above);
}

Result<void> Rename(const std::string& from, const std::string& to) {
    if (rename(from.c_str(), to.c_str()) == 0) return {};
    return Failed(Format("rename {} {}", from, to), errno);
}

Result<void> Remove(const std::string& path) {
    if (remove(path.c_str()) == 0) return {};
    return Failed("remove " + path, errno);
}

Result<void> RemoveTree(const std::string& path) { return removeTreeAt(AT_FDCWD, path); }

Result<void> FlushFolder(const std::string& path) {
    TRY(const auto folder, openAt(AT_FDCWD, path, O_RDONLY | O_DIRECTORY));
    return flush(folder.Number(), path);
}

}  // namespace tarnwel::files
