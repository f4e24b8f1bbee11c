/*
 * Checks Folder against real files, links and a pipe in temporary folders. The kind helpers reduce
 * results of different types to one word, so that calls can be compared with the words of a table.
 * The first test tries to get out of the folder in many ways and then proves that the outside is
 * unchanged; the second follows the ordinary life of a few files. Steps build on earlier ones, so
 * their order matters.
 */
#include "platform/files/folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/text.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::files {
namespace {

// An error without a word of its own gives its whole text, so a table can expect an exact message
// too.
std::string kind(const Result<void>& result) {
    if (result) return "ok";
    if (Is(result.error(), ErrUnsafe)) return "unsafe";
    if (Is(result.error(), ErrNotRegular)) return "not regular";
    if (Is(result.error(), system::ErrNotFound)) return "missing";
    return result.error().Text();
}

template <class T>
std::string kind(const Result<T>& result) {
    // Drops the value and keeps the error. The call picks the plain overload for Result<void>, so
    // it doesn't call itself.
    return kind(result ? Result<void>() : Result<void>(result.error()));
}

TEST(Folder, NothingLeadsOut) {
    const kit::TemporaryFolder outside;
    outside.Write("secret", "1");
    const kit::TemporaryFolder top;
    top.Write("a/b/file", "2");
    ASSERT_EQ(symlink(outside.Path().c_str(), (top / "a/out").c_str()), 0);
    ASSERT_EQ(symlink((outside / "secret").c_str(), (top / "a/link").c_str()), 0);
    // This link stays inside the folder and is still refused: the rule is about links, not about
    // where they lead.
    ASSERT_EQ(symlink("b", (top / "a/near").c_str()), 0);
    ASSERT_EQ(mkfifo((top / "a/pipe").c_str(), 0600), 0);
    const auto folder = Folder::Open(top.Path());
    ASSERT_TRUE(folder);

    const struct {
        std::string path;
        const char* read;
        const char* write;
    } cases[] = {
        {"a/b/file", "ok", "ok"},
        {"a/out/secret", "unsafe", "unsafe"},
        {"a/link", "unsafe", "unsafe"},
        {"a/near/file", "unsafe", "unsafe"},
        {"../" + std::string(NameOf(outside.Path())) + "/secret", "unsafe", "unsafe"},
        {outside / "secret", "unsafe", "unsafe"},
        {"a/./b/file", "unsafe", "unsafe"},
        {"a//b/file", "unsafe", "unsafe"},
        {"a/c", "missing", "ok"},
        {"a/x/c", "missing", "missing"},
        {"a/pipe", "not regular", "open pipe: no such device or address"},
    };
    // Reading comes before writing in each row. That is why "a/c" is missing for the first call
    // and made by the second.
    for (const auto& c : cases) {
        EXPECT_EQ(kind(folder->Read(c.path, 100)), c.read) << c.path;
        EXPECT_EQ(kind(folder->Write(c.path, AsBytes("new"))), c.write) << c.path;
    }
    EXPECT_EQ(kind(folder->MakeFolders("a/out/new")), "unsafe");
    EXPECT_EQ(kind(folder->Rename("a/b/file", "a/out/file")), "unsafe");
    EXPECT_EQ(kind(folder->List("a/out")), "unsafe");
    EXPECT_EQ(kind(folder->RemoveTree("a/out/secret")), "unsafe");
    // The tree still holds the links and the pipe. Removing it must delete the links themselves,
    // which the next two checks prove: the secret is still "1" and still alone in its folder.
    EXPECT_EQ(kind(folder->RemoveTree("a")), "ok");
    EXPECT_EQ(outside.Read("secret"), "1");
    EXPECT_EQ(List(outside.Path())->size(), 1U);
    EXPECT_EQ(folder->List("")->size(), 0U);
}

TEST(Folder, LookWriteAndMove) {
    const kit::TemporaryFolder top;
    const auto folder = Folder::Open(top.Path());
    ASSERT_TRUE(folder);
    EXPECT_EQ(kind(folder->MakeFolders("bridge/accessories")), "ok");
    // The second call finds both folders there and must succeed as well.
    EXPECT_EQ(kind(folder->MakeFolders("bridge/accessories")), "ok");
    EXPECT_EQ(kind(folder->Write("bridge/hap.json", AsBytes("longer"))), "ok");
    // Two octets replace six. The size of 2 expected below shows that the rest of the old content
    // is gone.
    EXPECT_EQ(kind(folder->Write("bridge/hap.json", AsBytes("{}"))), "ok");
    EXPECT_EQ(kind(folder->MakeFolders("bridge/hap.json/a")), "open hap.json: not a directory");

    const auto entry = folder->Look("bridge/hap.json").value().value();
    EXPECT_EQ(Format("{} {}", entry.Name, entry.Size), "hap.json 2");
    EXPECT_EQ(entry.What, Kind::File);
    EXPECT_EQ(folder->Look("").value()->What, Kind::Folder);
    // Here even the parent is missing, which gives an empty answer and no error.
    EXPECT_FALSE(folder->Look("x/y").value().has_value());

    EXPECT_EQ(kind(folder->Rename("bridge/hap.json", "bridge/accessories/1.json")), "ok");
    EXPECT_EQ(kind(folder->Flush()), "ok");
    EXPECT_EQ(top.Read("bridge/accessories/1.json"), "{}");
    EXPECT_EQ(kind(folder->RemoveTree("bridge/accessories")), "ok");
    EXPECT_EQ(kind(folder->RemoveTree("x/y")), "ok") << "a missing one is no error";
}

}  // namespace
}  // namespace tarnwel::files
