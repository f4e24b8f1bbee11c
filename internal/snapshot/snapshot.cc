/*
 * Decides which documents and paths make a valid helper snapshot, and builds one from the live
 * state directory or from an upload. Take holds the lock while readSnapshot collects the files,
 * then adds the labels. Parse finds the helper's part, which may be the whole document or sit
 * inside an app backup, and reads it into a Snapshot. Both run check, which looks at the header
 * first and then, through checkFiles, at each path and content. Kept is the shared rule for paths:
 * checkFiles applies it to documents, and the walk of the directory to what it finds on disk.
 */
#include "internal/snapshot/snapshot.h"

#include <algorithm>

#include "base/text.h"
#include "internal/snapshot/state_folder.h"

namespace tarnwel::snapshot {
namespace {

// File contents travel as base64, so the 16 MiB that they may have together take about 21.3 MiB
// here. The rest is room for the JSON around them.
constexpr size_t maxUploaded = size_t{30} << 20;

// The common beginning of both kinds of document.
struct envelope {
    std::string Format;
    int64_t Version = 0;
};
void Describe(json::Fields& fields, envelope& document) {
    fields("format", document.Format);
    fields("version", document.Version);
}

// The part of the document with the helper's snapshot.
Result<const json::Value*> helperPart(const json::Value& document, const envelope& outer) {
    // The result points into `document`, so the document must outlive it.
    if (outer.Format == helperFormat) return &document;
    if (outer.Format != "tarnwel-snapshot") return Error("that isn't a Pendrake snapshot");
    const auto& helper = document["helper"];
    // Comes before the version check: a version 2 backup without a helper is reported as having
    // none, not as unsupported.
    if (helper.IsNull()) return Error("that Pendrake snapshot has no Pendrake Helper in it");
    if (outer.Version != 1) return Error("unsupported app snapshot version");
    return &helper;
}

// Device names on other systems, even with an extension.
bool isDevice(std::string_view component) {
    constexpr std::string_view devices[] = {"aux",    "con",    "nul",    "prn",
                                            "clock$", "conin$", "conout$"};
    // Only the part before the first dot counts, so "CON.x.json" is compared as "con".
    const auto name = LowerCase(component.substr(0, component.find('.')));
    if (name.starts_with("com") || name.starts_with("lpt")) {
        // Looks for the rest of the name as a run within the digits. "com1" leaves "1" and "com12"
        // leaves "12", which are both found; "com10" and "comet" aren't. A bare "com" leaves
        // nothing, which is found at 0, so it counts as a device too.
        return std::string_view("123456789¹²³").find(name.substr(3)) != std::string_view::npos;
    }
    return std::ranges::count(devices, name) > 0;
}

// The first-dot rule also refuses "." and "..", and the empty rule refuses "/a.json" and
// "a//b.json".
bool isValidName(std::string_view component) {
    // Without the cast, a signed char would make the bytes of "é" negative, and so control
    // characters.
    const auto isControl = [](char c) { return static_cast<uint8_t>(c) < 0x20 || c == 0x7F; };
    return !component.empty() && component.size() <= 255 && component.front() != '.' &&
           component.back() != '.' && component.back() != ' ' &&
           std::ranges::none_of(component, isControl);
}

// Whether all names are valid on every system. A child bridge's folder has the name that a person
// chose: "Aux" must not lose its pairing.
bool arePortable(const std::vector<std::string_view>& parts) {
    for (size_t i = 0; i < parts.size(); i++) {
        // Lifts only the device rule, and only for this one folder name; isValidName still applies
        // to it.
        const bool isChild = i == 2 && parts[0] == "bridge" && parts[1] == "bridges";
        if (!isValidName(parts[i]) || (!isChild && isDevice(parts[i]))) return false;
    }
    return true;
}

// At most three levels deep, except for the state of cameras and child bridges.
bool isAtKnownDepth(const std::vector<std::string_view>& parts) {
    if (parts.size() <= 3) return true;
    return parts.size() == 4 && parts[0] == "bridge" &&
           (parts[1] == "accessories" || parts[1] == "bridges") &&
           (parts[3] == "hap.json" || parts[3] == "bridge.json" || parts[3] == "choices.json");
}

// Fails if the path can't exist beside the others on every file system. `spellings` has the paths
// that were checked before and their folders, by lower-case path.
Result<void> checkPath(const Snapshot& snapshot, const std::string& path,
                       std::map<std::string, std::string>& spellings) {
    // Checks each folder and then the whole path: "a/b/c.json" gives "a", "a/b" and "a/b/c.json".
    // Relies on Kept having refused a leading slash, since the search starts at the second
    // character.
    for (size_t end = 0; end != path.npos;) {
        end = path.find('/', end + 1);
        const auto prefix = path.substr(0, end);
        const auto [seen, isNew] = spellings.emplace(LowerCaseUtf8(prefix), prefix);
        if (!isNew && seen->second != prefix) return Error("the snapshot has case-aliased paths");
        // The whole path is left out because it is in Files itself. A folder there means that one
        // name is both, as with "a.json" and "a.json/b.json".
        if (end != path.npos && snapshot.Files.contains(prefix)) {
            return Error("the snapshot has conflicting file and directory paths");
        }
    }
    return {};
}

Result<void> checkFiles(const Snapshot& snapshot) {
    std::map<std::string, std::string> spellings;
    size_t octets = 0;
    for (const auto& [path, content] : snapshot.Files) {
        // Must come before checkPath, which expects a path without empty components.
        if (!Kept(path)) return Error("the snapshot names a file it can't hold: " + Quote(path));
        TRY(checkPath(snapshot, path, spellings));
        octets += content.size();
        // Tested before parsing, so no content beyond the limit is parsed. Exactly 16 MiB still
        // passes.
        if (octets > maxOctets) {
            return Errorf("the snapshot's files are over {} MiB", maxOctets >> 20);
        }
        if (!json::Parse(AsText(content))) return Error("the snapshot's " + path + " is damaged");
    }
    return {};
}

}  // namespace

// The order of these calls is the order of the members in the encoded document.
void Describe(json::Fields& fields, Snapshot& snapshot) {
    fields("format", snapshot.Format);
    fields("version", snapshot.Version);
    fields("name", snapshot.Name, json::OmitEmpty);
    fields("helper_version", snapshot.Helper, json::OmitEmpty);
    fields("created", snapshot.Created);
    fields("files", snapshot.Files);
}

Result<Snapshot> Take(const std::string& stateFolder, const std::string& name,
                      const std::string& version, WallTime now) {
    const MutexLock lock(oneAtATime);
    TRY(const auto folder, openState(stateFolder));
    TRY(auto snapshot, readSnapshot(folder, "", Reading::Live));
    snapshot.Name = name;
    snapshot.Helper = version;
    // The document shows whole seconds, so the fraction is dropped here.
    snapshot.Created = std::chrono::floor<std::chrono::seconds>(now);
    return snapshot;
}

Result<Snapshot> Parse(ByteView upload) {
    if (upload.size() > maxUploaded) return Error("the snapshot upload is too large");
    const auto document = json::Parse(AsText(upload));
    envelope outer;
    if (!document || !json::Read(*document, outer)) return Error("that isn't a snapshot file");
    // `helper` points into `document`, which therefore has to stay alive until the snapshot is
    // read.
    TRY(const auto* helper, helperPart(*document, outer));
    Snapshot snapshot;
    if (!json::Read(*helper, snapshot)) return Error("the snapshot's helper part can't be read");
    TRY(check(snapshot));
    return snapshot;
}

std::vector<std::string> Snapshot::Names() const {
    std::vector<std::string> names;
    for (const auto& [path, content] : Files) names.push_back(path);
    return names;
}

size_t Snapshot::Fabrics() const {
    const auto state = Files.find("state.json");
    if (state == Files.end()) return 0;
    // A snapshot that hasn't been through check may hold text that isn't JSON; it then counts as
    // having no fabrics.
    const auto content = json::Parse(AsText(state->second));
    return content ? (*content)["Fabrics"].Items().size() : 0;
}

bool Kept(std::string_view path) {
    if (path.size() > 767 || !IsUtf8(path) || !path.ends_with(".json")) return false;
    if (path.find_first_of("\\:<>\"|?*") != path.npos) return false;
    if (SameIgnoringCase(path, "ui.json")) return false;  // belongs to this installation
    const auto parts = Split(path, '/');
    // In lower case, so that "Before-Restore/a.json" is refused as well.
    const auto top = LowerCase(parts[0]);
    return isAtKnownDepth(parts) && arePortable(parts) && top != "restore" &&
           top != "before-restore";
}

Result<void> check(const Snapshot& snapshot) {
    if (snapshot.Format != helperFormat) return Error("that isn't a Pendrake Helper snapshot");
    if (snapshot.Version < 1) return Error("invalid helper snapshot version");
    if (snapshot.Version > 1) {
        return Error("that snapshot is from a newer helper; update this one first");
    }
    // Limits the work of checkFiles, which visits each file and each folder above it.
    if (snapshot.Files.size() > maxFiles) return Error("the snapshot has too many files");
    if (!snapshot.Files.contains("setup.json")) {
        return Error("the snapshot has no setup.json, so it isn't a whole helper");
    }
    return checkFiles(snapshot);
}

}  // namespace tarnwel::snapshot
