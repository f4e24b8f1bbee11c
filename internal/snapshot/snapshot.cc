#include "internal/snapshot/snapshot.h"

#include "internal/snapshot/check.h"
#include "internal/snapshot/state_folder.h"

namespace tarnwel::snapshot {

namespace {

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
    if (outer.Format == helperFormat) return &document;
    if (outer.Format != "tarnwel-snapshot") return Error("that isn't a Pendrake snapshot");
    const auto& helper = document["helper"];
    if (helper.IsNull()) return Error("that Pendrake snapshot has no Pendrake Helper in it");
    if (outer.Version != 1) return Error("unsupported app snapshot version");
    return &helper;
}

}  // namespace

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
    snapshot.Created = std::chrono::floor<std::chrono::seconds>(now);
    return snapshot;
}

Result<Snapshot> Parse(ByteView upload) {
    if (upload.size() > maxUploaded) return Error("the snapshot upload is too large");
    const auto document = json::Parse(AsText(upload));
    envelope outer;
    if (!document || !json::Read(*document, outer)) return Error("that isn't a snapshot file");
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
    const auto content = json::Parse(AsText(state->second));
    return content ? (*content)["Fabrics"].Items().size() : 0;
}

}  // namespace tarnwel::snapshot
