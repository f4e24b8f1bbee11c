/*
 * Tests the rules for paths, the checks of a document, the reading of uploads and the taking of a
 * snapshot from a real temporary directory. Errors are compared as whole sentences, so a change of
 * wording must be made here too. The Check cases start from sound(), which passes as it is, and
 * each changes it in its own way. namesOf turns a result into one string, whether it succeeded or
 * failed, so that a table can hold either outcome.
 */
#include "internal/snapshot/snapshot.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "base/base64.h"
#include "internal/snapshot/state_folder.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::snapshot {
namespace {

// Many cases stand in pairs around a limit. With ".json", 250 letters make a name of 255 bytes,
// which is kept, and 251 make 256, which isn't. "aux" is fine as a child bridge's folder but not
// as an accessory's, and "ui.json" is refused only at the top.
TEST(Kept, KnowsThePathsOfState) {
    const struct {
        std::string path;
        bool want;
    } cases[] = {
        {"setup.json", true},
        {"bridge/hap.json", true},
        {"a/b/c.json", true},
        {"a/b/c/d.json", false},
        {"bridge/accessories/ring-1/hap.json", true},
        {"bridge/bridges/abc/bridge.json", true},
        {"bridge/accessories/ring-1/choices.json", true},
        {"bridge/bridges/abc/other.json", false},
        {"bridge/bridges/aux/hap.json", true},
        {"bridge/accessories/aux/hap.json", false},
        {"bridge/others/abc/hap.json", false},
        {"bridge/bridges/a/b/hap.json", false},
        {"notes.txt", false},
        {"x.JSON", false},
        {"ui.json", false},
        {"UI.json", false},
        {"bridge/ui.json", true},
        {"restore/a.json", false},
        {"Before-Restore/a.json", false},
        {"bridge/restore/a.json", true},
        {"", false},
        {".json", false},
        {".hidden/a.json", false},
        {"x./y.json", false},
        {"x /y.json", false},
        {"/a.json", false},
        {"a//b.json", false},
        {"../a.json", false},
        {"a/./b.json", false},
        {"a\\b.json", false},
        {"a:b.json", false},
        {"a\x01.json", false},
        {"a\x7F.json", false},
        {"a\xFF.json", false},
        {"é.json", true},
        {"con.json", false},
        {"CON.x.json", false},
        {"COM1.json", false},
        {"lpt².json", false},
        {"com.json", false},
        {"com12.json", false},
        {"com0.json", true},
        {"com10.json", true},
        {"comet.json", true},
        {std::string(250, 'a') + ".json", true},
        {std::string(251, 'a') + ".json", false},
    };
    for (const auto& c : cases) EXPECT_EQ(Kept(c.path), c.want) << c.path;
}

// The least that check accepts: the format, version 1 and a setup.json of two octets. The size
// cases below count on those two.
Snapshot sound() {
    Snapshot snapshot;
    snapshot.Format = "tarnwel-helper-snapshot";
    snapshot.Version = 1;
    snapshot.Files["setup.json"] = Copy(AsBytes("{}"));
    return snapshot;
}

// A JSON text of this length.
Bytes textOf(size_t octets) {
    // The quotes are part of the length, so `octets` must be at least 2.
    Bytes text(octets, 'a');
    text.front() = text.back() = '"';
    return text;
}

// The size cases meet the limit exactly: the two octets of setup.json and (16 << 20) - 2 more make
// 16 MiB, which passes, and one more octet fails. Their content is a valid JSON string, so that
// only the size can be at fault.
TEST(Check, NamesTheFirstFault) {
    const struct {
        const char* want;
        std::function<void(Snapshot&)> spoil;
    } cases[] = {
        {"ok", [](Snapshot&) {}},
        {"that isn't a Pendrake Helper snapshot", [](Snapshot& s) { s.Format = "x"; }},
        {"invalid helper snapshot version", [](Snapshot& s) { s.Version = 0; }},
        {"that snapshot is from a newer helper; update this one first",
         [](Snapshot& s) { s.Version = 2; }},
        {"the snapshot has no setup.json, so it isn't a whole helper",
         [](Snapshot& s) { s.Files.erase("setup.json"); }},
        {"the snapshot has too many files",
         [](Snapshot& s) {
             // With setup.json, these make 1025 files, one over maxFiles.
             for (int i = 0; i < 1024; i++) s.Files[std::to_string(i) + ".json"] = {'1'};
         }},
        {"the snapshot names a file it can't hold: \"../a.json\"",
         [](Snapshot& s) { s.Files["../a.json"] = {'1'}; }},
        {"the snapshot has case-aliased paths", [](Snapshot& s) { s.Files["Setup.json"] = {'1'}; }},
        {"the snapshot has case-aliased paths",
         [](Snapshot& s) { s.Files["A/1.json"] = s.Files["a/2.json"] = {'1'}; }},
        {"the snapshot has case-aliased paths",
         [](Snapshot& s) { s.Files["Été.json"] = s.Files["été.json"] = {'1'}; }},
        {"the snapshot has conflicting file and directory paths",
         [](Snapshot& s) { s.Files["a.json"] = s.Files["a.json/b.json"] = {'1'}; }},
        {"the snapshot's a.json is damaged", [](Snapshot& s) { s.Files["a.json"] = {'{'}; }},
        {"ok", [](Snapshot& s) { s.Files["a.json"] = textOf((16 << 20) - 2); }},
        {"the snapshot's files are over 16 MiB",
         [](Snapshot& s) { s.Files["a.json"] = textOf((16 << 20) - 1); }},
    };
    for (const auto& c : cases) {
        // A fresh copy for each case, so that no change carries over to the next.
        auto snapshot = sound();
        c.spoil(snapshot);
        EXPECT_EQ(kit::Show(check(snapshot)), c.want);
    }
}

// Gives the sorted paths in brackets, or the error's sentence.
std::string namesOf(const Result<Snapshot>& snapshot) {
    return snapshot ? ListText(snapshot->Names()) : snapshot.error().Text();
}

// Blanks alone aren't JSON. A text of them that is within the size limit therefore gets as far as
// the parser and fails there, which tells the two errors apart.
std::string blanks(size_t count) {
    std::string text;
    text.resize(count, ' ');
    return text;
}

// The same helper document is read alone and inside an app backup. Its unknown member "new" must
// not make it fail. The two long uploads are 30 MiB, which is 30 * 1048576 = 31457280 octets, and
// one octet more.
TEST(Parse, ReadsTheHelperFromEitherDocument) {
    const std::string helper =
        R"({"format":"tarnwel-helper-snapshot","version":1,"created":"2026-12-20T01:15:51Z",)"
        R"("files":{"setup.json":"e30=","state.json":"eyJGYWJyaWNzIjpbMSwyXX0="},"new":1})";
    const struct {
        std::string upload;
        const char* want;
    } cases[] = {
        {helper, "[setup.json state.json]"},
        {R"({"format":"tarnwel-snapshot","version":1,"helper":)" + helper + "}",
         "[setup.json state.json]"},
        {R"({"format":"tarnwel-snapshot","version":2,"helper":)" + helper + "}",
         "unsupported app snapshot version"},
        {R"({"format":"tarnwel-snapshot","version":2,"helper":null})",
         "that Pendrake snapshot has no Pendrake Helper in it"},
        {R"({"format":"tarnwel-snapshot","version":1})",
         "that Pendrake snapshot has no Pendrake Helper in it"},
        {R"({"format":"tarnwel-snapshot","version":1,"helper":{"files":7}})",
         "the snapshot's helper part can't be read"},
        {R"({"format":"tarnwel-snapshot","version":1,"helper":{}})",
         "that isn't a Pendrake Helper snapshot"},
        {R"({"format":"other"})", "that isn't a Pendrake snapshot"},
        {R"({"format":7})", "that isn't a snapshot file"},
        {"PNG", "that isn't a snapshot file"},
        {blanks(31457280), "that isn't a snapshot file"},
        {blanks(31457281), "the snapshot upload is too large"},
    };
    for (const auto& c : cases) {
        // Shows only the start of an upload, as two of them are 30 MiB long.
        EXPECT_EQ(namesOf(Parse(AsBytes(c.upload))), c.want) << c.upload.substr(0, 100);
    }
    EXPECT_EQ(Parse(AsBytes(helper))->Fabrics(), 2);
    // Without a state.json there is nothing to count.
    EXPECT_EQ(sound().Fabrics(), 0);
}

TEST(Take, IncludesOnlyTheState) {
    const kit::TemporaryFolder state;
    // Half of these must be left out, each for its own reason: "ui.json", the name with a leading
    // dot and the restore folder are ignored, "web-tls.pem" isn't JSON, and "x" lies too deep to
    // be entered.
    for (const char* path : {"setup.json", "state.json", "config.json", "ui.json", "web-tls.pem",
                             ".setup.json.tmp", "bridge/hap.json", "bridge/bridges/abc/bridge.json",
                             "bridge/bridges/abc/x/y.json", "restore/setup.json"}) {
        state.Write(path, "{}");
    }
    // Does no harm, because the walk ignores the restore folder before it looks at what is inside.
    std::filesystem::create_symlink("/", state / "restore/link");
    // Ends in 250 milliseconds, which must be missing from "created" below.
    const WallTime now(std::chrono::milliseconds(1797729351250));
    const auto snapshot = Take(state.Path(), "Attic", "1.0.359", now);
    EXPECT_EQ(namesOf(snapshot),
              "[bridge/bridges/abc/bridge.json bridge/hap.json config.json setup.json state.json]");
    // Pins the exact text of the format: the order of the members, the whole seconds and the
    // contents in base64, where "{}" is "e30=".
    EXPECT_EQ(json::Encode(*snapshot, json::Indented), R"({
  "format": "tarnwel-helper-snapshot",
  "version": 1,
  "name": "Attic",
  "helper_version": "1.0.359",
  "created": "2026-12-20T01:15:51Z",
  "files": {
    "bridge/bridges/abc/bridge.json": "e30=",
    "bridge/hap.json": "e30=",
    "config.json": "e30=",
    "setup.json": "e30=",
    "state.json": "e30="
  }
})");

    // Unlike the link in the restore folder, this one lies where state is read, so the whole
    // snapshot fails instead of leaving it out.
    std::filesystem::create_symlink("/etc", state / "bridge/elsewhere");
    EXPECT_EQ(namesOf(Take(state.Path(), "", "", now)), "snapshot paths must not be symlinks");
    EXPECT_EQ(namesOf(Take(state / "setup.json", "", "", now)),
              "the state path is not a directory");
}

}  // namespace
}  // namespace tarnwel::snapshot
