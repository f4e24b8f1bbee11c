/*
 * Wraps the system calls on open files and folders, and turns their errno into a Result. Names are
 * looked up relative to a folder descriptor, so a caller that holds one needn't walk the path
 * again. Opening, reading and writing go on after a signal. Listing and removing trees build on
 * openAt and lookAt, and treat an entry that vanishes before it is looked at as gone, not as a
 * failure.
 */
#include "platform/files/open.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "platform/system/stat.h"

namespace tarnwel::files {

using system::Descriptor;
using system::Failed;

// An absolute name ignores `folder`. The mode counts only when the flags let the call create a
// file.
Result<Descriptor> openAt(int folder, const std::string& name, int flags, int mode) {
    while (true) {
        const int number = openat(folder, name.c_str(), flags | O_CLOEXEC, mode);
        if (number >= 0) return Descriptor(number);
        if (errno != EINTR) return Failed("open " + name, errno);
    }
}

namespace {

// Names the whole path in a failure.
Result<Descriptor> named(Result<Descriptor> opened, const std::string& path) {
    // The error must be a system::Failure, as openAt makes it, because the result of As is used
    // without a check.
    if (opened) return opened;
    return Failed("open " + path, As<system::Failure>(opened.error())->Number);
}

}  // namespace

Result<Descriptor> openParent(const std::string& path) {
    return named(openAt(AT_FDCWD, std::string(ParentOf(path)), O_PATH | O_DIRECTORY), path);
}

Result<Descriptor> createIn(int parent, const std::string& path, int flags) {
    // Only the last name of the path is used, so `parent` must be the folder that holds it. O_EXCL
    // also refuses an existing link instead of following it.
    return named(openAt(parent, std::string(NameOf(path)), flags | O_CREAT | O_EXCL, 0600), path);
}

void giveToFolderOwner(int made, int parent) {
    // Others can't give files away. A failure below is dropped, and the file then keeps its owner.
    if (geteuid() != 0) return;
    const auto folder = system::StatOpen(parent, "");
    if (!folder) return;
    // Some file systems have no owners, and need none.
    [[maybe_unused]] const int given = fchown(made, folder->stx_uid, folder->stx_gid);
}

Result<Bytes> readAll(int file, const std::string& name, size_t max) {
    Bytes content;
    const auto about = system::StatOpen(file, name);
    const bool known = about && about->stx_size > 0;
    // The size is only a hint, since some files report 0 or grow. The extra octet leaves room to
    // notice the end or an excess: a file of 10 with a max of 100 gets 11, reads 10 and then 0; a
    // file of 500 gets 101 and fails as too large.
    size_t room = known ? static_cast<size_t>(std::min<uint64_t>(max, about->stx_size)) + 1 : 4096;
    while (true) {
        const size_t have = content.size();
        content.resize(have + room);
        const auto got = read(file, content.data() + have, room);
        if (got < 0 && errno != EINTR) return Failed("read " + name, errno);
        // After a signal `got` is -1: nothing is added, and as it isn't 0 the loop reads again.
        content.resize(have + static_cast<size_t>(std::max<ssize_t>(got, 0)));
        if (content.size() > max) return Error("read " + name + ": file too large", ErrTooLarge);
        if (got == 0) return content;
        room = std::max(content.capacity() - content.size(), size_t{1});
    }
}

Result<void> writeAll(int file, const std::string& name, ByteView content) {
    while (!content.empty()) {
        const auto written = write(file, content.data(), content.size());
        if (written < 0 && errno != EINTR) return Failed("write " + name, errno);
        // A write may take only part of the content, so the loop goes on with the rest. A signal
        // counts as nothing written.
        content = content.subspan(static_cast<size_t>(std::max<ssize_t>(written, 0)));
    }
    return {};
}

Result<void> flush(int file, const std::string& name) {
    // Some file systems can't flush folders: they say so with EINVAL.
    if (fsync(file) == 0 || errno == EINVAL) return {};
    return Failed("sync " + name, errno);
}

Result<void> finish(Descriptor& file, const std::string& name) {
    // Flushing comes first, as it needs the open descriptor. If it fails, the file is still open
    // and remains the caller's.
    TRY(flush(file.Number(), name));
    if (!file.Close()) return Failed("close " + name, errno);
    return {};
}

namespace {

Kind kindOf(mode_t mode) {
    if (S_ISREG(mode)) return Kind::File;
    if (S_ISDIR(mode)) return Kind::Folder;
    return S_ISLNK(mode) ? Kind::Link : Kind::Other;
}

}  // namespace

Result<Entry> lookAt(int folder, const std::string& name, bool followLink) {
    TRY(const auto about, system::Stat(name, folder, followLink ? 0 : AT_SYMLINK_NOFOLLOW));
    return Entry{std::string(NameOf(name)), kindOf(about.stx_mode), about.stx_size,
                 FromUnix(about.stx_mtime.tv_sec, about.stx_mtime.tv_nsec)};
}

Result<std::vector<Entry>> listAll(Descriptor folder, const std::string& name) {
    // fdopendir takes the descriptor over only when it succeeds. Until the Release below `folder`
    // still owns it; without that call it would be closed twice.
    const std::unique_ptr<DIR, int (*)(DIR*)> names(fdopendir(folder.Number()), closedir);
    if (!names) return Failed("list " + name, errno);
    const int number = folder.Release();  // it belongs to `names` now
    std::vector<Entry> entries;
    while (true) {
        // readdir returns null both at the end and on failure, and only errno tells them apart. It
        // is cleared in each round because lookAt may have set it.
        errno = 0;
        const auto* next = readdir(names.get());
        if (next == nullptr) break;
        const std::string_view own = next->d_name;
        if (own == "." || own == "..") continue;
        auto entry = lookAt(number, next->d_name, false);
        if (entry) {
            entries.push_back(*std::move(entry));
        } else if (!Is(entry.error(), system::ErrNotFound)) {  // else it was removed meanwhile
            return std::move(entry).error();
        }
    }
    if (errno != 0) return Failed("list " + name, errno);
    std::sort(entries.begin(), entries.end(),
              [](const Entry& a, const Entry& b) { return a.Name < b.Name; });
    return entries;
}

Result<void> removeTreeAt(int folder, const std::string& name) {
    // This removes a file or a link, never a link's target. For a folder Linux answers EISDIR,
    // which leads to the part below.
    if (unlinkat(folder, name.c_str(), 0) == 0 || errno == ENOENT) return {};
    if (const int failure = errno; failure != EISDIR) {
        // A read-only disk refuses before it checks whether the folder exists.
        const auto there = lookAt(folder, name, false);
        if (!there && Is(there.error(), system::ErrNotFound)) return {};
        return Failed("remove " + name, failure);
    }
    TRY(auto inner, openAt(folder, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW));
    // listAll consumes its descriptor, while `inner` is still needed to remove the entries, so the
    // folder is opened a second time.
    TRY(auto again, openAt(inner.Number(), ".", O_RDONLY | O_DIRECTORY));
    TRY(const auto entries, listAll(std::move(again), name));
    for (const auto& entry : entries) TRY(removeTreeAt(inner.Number(), entry.Name));
    // If somebody added an entry after the listing, the folder isn't empty and this fails.
    if (unlinkat(folder, name.c_str(), AT_REMOVEDIR) == 0 || errno == ENOENT) return {};
    return Failed("remove " + name, errno);
}

}  // namespace tarnwel::files
