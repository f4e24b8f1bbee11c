/*
 * Keeps a bridge's pairing code, setup id, accessory ids and settings in bridge.json, beside the
 * hap.json of its HomeKit server. Open loads or creates the record, AID and Block hand out numbers
 * in memory, and Save writes them before the publishing methods show accessories to the server.
 * One mutex guards the record and what is known to be on disk. The functions at the end work on
 * folders, without a Bridge object.
 */
#include "internal/bridge/bridge.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "homekit/hap/makers.h"
#include "homekit/hap/store.h"
#include "platform/crypto/hash.h"
#include "platform/files/files.h"
#include "platform/json/record.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::bridge {

namespace {

constexpr const char* fileName = "bridge.json";
constexpr auto lockTimeout = std::chrono::minutes(1);

// The three numbers at the start of a version, as HomeKit wants them.
std::string firmware(std::string_view version) {
    // "v2.03.4-test" gives "2.3.4": each number is parsed, which drops leading zeros, and what
    // follows the third is ignored. "1.2" gives "0.0.1", since a dot must follow the second
    // number.
    if (version.starts_with('v')) version.remove_prefix(1);
    std::string numbers;
    for (int i = 0; i < 3; i++) {
        const size_t digits = std::min(version.find_first_not_of("0123456789"), version.size());
        const auto number = ParseNumber<uint64_t>(version.substr(0, digits));
        const bool dot = i == 2 || (digits < version.size() && version[digits] == '.');
        if (!dot || !number) return "0.0.1";
        numbers += (i > 0 ? "." : "") + Format("{}", *number);
        // The third number may end the text, and removing more than is left would be undefined.
        version.remove_prefix(std::min(digits + 1, version.size()));
    }
    return numbers;
}

}  // namespace

struct Bridge::record {
    std::string code;
    std::string setupID;
    std::map<std::string, uint64_t> aids;
    // 1 is the accessory id of the bridge itself, so devices start at 2.
    uint64_t nextAID = 2;
    std::map<std::string, std::map<std::string, uint64_t>> blocks;
    std::map<std::string, int64_t> settings;
    std::string owner;

    // The order here is the order in the file. A field that isn't named here is lost at the next
    // write.
    friend void Describe(json::Fields& fields, record& kept) {
        fields("code", kept.code);
        fields("setupID", kept.setupID);
        fields("aids", kept.aids);
        fields("nextAID", kept.nextAID);
        fields("blocks", kept.blocks);
        fields("settings", kept.settings, json::OmitEmpty);
        fields("owner", kept.owner, json::OmitEmpty);
    }
};

Result<std::unique_ptr<Bridge>> Bridge::Open(const std::string& folder, const std::string& name,
                                             Clock& clock) {
    // "bridge pin" may run during the first start: only one of the two may make the code and keys.
    std::optional<files::Lock> turn;
    // If the folder can't be created, no other program can save a code there either.
    if (files::MakeFolders(folder)) {
        // The wait for the other program ends after lockTimeout with files::ErrLocked.
        const Scope patience(Context::Root(clock), lockTimeout, Wrap(folder, files::ErrLocked));
        TRY(turn, files::Lock::AwaitFolder(patience, folder));
    }

    auto kept = std::make_unique<record>();
    const auto text = files::Read(files::Join(folder, fileName));
    if (text) {
        // A damaged record stops the start and stays as it is. Starting afresh would give known
        // devices other ids.
        if (auto read = jsonfile::DecodeInto(AsText(*text), *kept); !read) {
            return Wrap(fileName, read.error());
        }
    } else if (!Is(text.error(), system::ErrNotFound)) {
        return text.error();
    }
    // Each half of the identity is checked alone, so a bad code is replaced while a good setup id
    // stays.
    const bool goodCode = hap::ValidCode(kept->code);
    const bool goodID = kept->setupID.size() == 4;
    if (!goodCode) kept->code = hap::NewCode();
    if (!goodID) kept->setupID = hap::NewSetupID();
    // A file that was edited by hand must not make us give out an id twice.
    kept->nextAID = std::max<uint64_t>(kept->nextAID, 2);
    // With an id 8 in `aids` and a nextAID of 3, the next device gets 9.
    for (const auto& [device, aid] : kept->aids) {
        kept->nextAID = std::max(kept->nextAID, aid + 1);
    }
    const bool isNew = !goodCode || !goodID;
    // A known bridge frees the folder here. A new one passes the lock on to the Bridge, which
    // holds it until write() has stored the identity.
    if (!isNew) turn.reset();

    TRY(auto store, hap::OpenFileStore(files::Join(folder, "hap.json"), clock));
    auto server = std::make_unique<hap::Server>(std::move(store), clock);
    server->Code = kept->code;
    server->SetupID = kept->setupID;
    server->Name = name;
    return std::unique_ptr<Bridge>(
        new Bridge(folder, std::move(server), std::move(kept), isNew, std::move(turn)));
}

// `kept` must be declared before firstUnsavedAID, which is read from it. Ids below nextAID count
// as saved, since they came from the file.
Bridge::Bridge(std::string folder, std::unique_ptr<hap::Server> server,
               std::unique_ptr<record> record, bool isNew, std::optional<files::Lock> making)
    : folder(std::move(folder)),
      kept(std::move(record)),
      isUnsaved(isNew),
      firstUnsavedAID(kept->nextAID),
      making(std::move(making)),
      Server(std::move(server)) {}

// Defined here because the header only declares `record`, and unique_ptr needs the whole type to
// delete it.
Bridge::~Bridge() = default;

// The state changes only after the file is written, so after a failure the next Save tries again.
// Releasing `making` lets those who wait in Open read the finished identity.
Result<void> Bridge::write() {
    TRY(files::MakeFolders(folder));
    TRY(files::Write(files::Join(folder, fileName),
                     AsBytes(json::Encode(*kept, json::Indented) + "\n")));
    isUnsaved = false;
    firstUnsavedAID = kept->nextAID;
    making.reset();
    return {};
}

Result<void> Bridge::Save() {
    const MutexLock lock(mutex);
    if (!isUnsaved) return {};
    if (const auto saved = write(); !saved) {
        return Error(Format("bridge: saving the accessory IDs in {}: {}", fileName, saved.error()),
                     hap::ErrUnsaved);
    }
    return {};
}

void Bridge::KeepOwner(const std::string& name) {
    const MutexLock lock(mutex);
    if (kept->owner != name) isUnsaved = true;
    kept->owner = name;
}

// The new id exists only in memory until the next write. nextAID only grows, so no later device
// gets the same number.
uint64_t Bridge::AID(const std::string& device) {
    const MutexLock lock(mutex);
    const auto [entry, isNew] = kept->aids.try_emplace(device, kept->nextAID);
    if (isNew) {
        kept->nextAID++;
        isUnsaved = true;
    }
    return entry->second;
}

std::string Bridge::Key(uint64_t aid) {
    const MutexLock lock(mutex);
    for (const auto& [device, known] : kept->aids) {
        if (known == aid) return device;
    }
    return "";
}

// Numbers count from 1 for each device. The next is one above the highest, not the count of parts:
// after 1 and 5 comes 6.
uint64_t Bridge::Block(const std::string& device, const std::string& part) {
    const MutexLock lock(mutex);
    auto& parts = kept->blocks[device];
    uint64_t next = 1;
    for (const auto& [name, number] : parts) next = std::max(next, number + 1);
    const auto [entry, isNew] = parts.try_emplace(part, next);
    if (isNew) isUnsaved = true;
    return entry->second;
}

int64_t Bridge::Setting(const std::string& name, int64_t otherwise) {
    const MutexLock lock(mutex);
    const auto found = kept->settings.find(name);
    return found == kept->settings.end() ? otherwise : found->second;
}

// Written at once, unlike ids, and the write takes along any ids still unsaved. An equal value
// skips the disk. If the write fails, the copy brings back the earlier settings.
Result<void> Bridge::SetSetting(const std::string& name, int64_t value) {
    const MutexLock lock(mutex);
    const auto found = kept->settings.find(name);
    if (found != kept->settings.end() && found->second == value) return {};
    auto before = kept->settings;
    kept->settings[name] = value;
    auto saved = write();
    if (!saved) kept->settings.swap(before);
    return saved;
}

// Ids are given out in rising order, so one comparison finds the unsaved ones. If 2 is on disk and
// 3 isn't, firstUnsavedAID is 3 and the accessory with 3 is dropped.
void Bridge::leaveOutUnsaved(std::vector<hap::AccessoryPtr>& accessories) {
    const MutexLock lock(mutex);
    std::erase_if(accessories, [this](const hap::AccessoryPtr& one)
                                   REQUIRES(mutex) { return one->AID >= firstUnsavedAID; });
}

// A failed save doesn't stop the publishing. The server gets the shorter list first, and the save
// error is returned after that.
Result<void> Bridge::Publish(std::string_view version, std::vector<hap::AccessoryPtr> accessories) {
    const auto saved = Save();
    if (!saved) leaveOutUnsaved(accessories);
    const auto own = std::make_shared<hap::Accessory>();
    own->AID = 1;
    const hap::Info info{.Name = Server->Name,
                         .Manufacturer = "Tarnwel",
                         .Model = "Tarnwel Bridge",
                         .Serial = Server->Store->AccessoryID(),
                         .Firmware = firmware(version)};
    own->Services = {hap::NewInfo(info), hap::NewProtocolInfo()};
    own->Number();
    // Block 1 puts this service at id 16, clear of the information service, which starts at 1.
    TRY(hap::NumberService(*own->Services[1], 1));
    accessories.push_back(own);
    // The bridge has the lowest id, so sorting puts it first.
    std::ranges::sort(accessories, {}, &hap::Accessory::AID);
    TRY(Server->SetAccessories(accessories));
    return saved;
}

// Block locks the mutex itself, so it is called before the lock is taken here. The check comes
// before `prepared` is set, so a bad set of services leaves the earlier accessory in place.
Result<void> Bridge::PrepareAccessory(const std::string& device,
                                      std::vector<hap::ServicePtr> services) {
    auto protocol = hap::NewProtocolInfo();
    TRY(hap::NumberService(*protocol, Block(device, "protocol")));
    const auto accessory = std::make_shared<hap::Accessory>();
    accessory->AID = 1;
    accessory->Services = std::move(services);
    accessory->Services.push_back(std::move(protocol));
    TRY(hap::CheckAccessories({accessory}));
    const MutexLock lock(mutex);
    prepared = accessory;
    return {};
}

// PrepareAccessory must have succeeded first, otherwise there is no accessory to hand over.
Result<void> Bridge::PublishAccessory() {
    const auto saved = Save();
    TRY(Server->SetAccessories({Accessory()}));
    return saved;
}

hap::AccessoryPtr Bridge::Accessory() const {
    const MutexLock lock(mutex);
    return prepared;
}

// Four hex digits from the hash of the accessory id tell bridges of the same name apart. They stay
// the same as long as that id does. The name is cut between characters, not inside one.
std::string Bridge::Instance() const {
    constexpr size_t max = 58;  // with the digits 63, the limit of a DNS label
    const auto sum = crypto::Sha256(AsBytes(Server->Store->AccessoryID()));
    return Format("{} {}", CutUtf8(Server->Name, max), HexUpper(ByteView(sum).first(2)));
}

mdns::Service Bridge::Service(uint16_t port) const {
    return {.Instance = Instance(),
            .Type = {"_hap", "_tcp", "local"},
            .Port = port,
            .TXT = Server->TXT()};
}

std::string OwnerOf(const std::string& folder) {
    const auto text = files::Read(files::Join(folder, fileName));
    if (!text) return "";
    const auto kept = json::Parse(AsText(*text));
    return kept ? (*kept)["owner"].Text() : "";
}

std::string CameraDir(std::string_view folder, std::string_view device) {
    return files::Join(files::Join(folder, "accessories"), plainName(device));
}

// Works on bytes: the first byte of "é" gives "-" and its second gives nothing. Different names
// can end up equal, as "A/C" and "A-C" do.
std::string plainName(std::string_view name) {
    std::string plain;
    for (const char c : ToUtf8(name)) {
        const bool stays =
            (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
        const bool continues = (c & 0xC0) == 0x80;  // the character has its "-" already
        if (!continues) plain += stays ? c : '-';
    }
    return plain;
}

// Goes through the subfolders too and stops at the first error, so later entries may keep their
// pairings. Only hap.json is touched: codes, ids and settings in bridge.json stay.
Result<void> ForgetHomes(const std::string& folder, Clock& clock) {
    const auto entries = files::List(folder);
    if (!entries)
        return Is(entries.error(), system::ErrNotFound) ? Result<void>() : entries.error();
    for (const auto& entry : *entries) {
        const auto path = files::Join(folder, entry.Name);
        if (entry.What == files::Kind::Folder) TRY(ForgetHomes(path, clock));
        if (entry.What != files::Kind::File || entry.Name != "hap.json") continue;
        const auto store = hap::OpenFileStore(path, clock);
        if (!store) {  // damaged: with a new one the bridge can be paired again
            TRY(files::Remove(path));
            continue;
        }
        std::vector<std::string> controllers;
        for (const auto& pairing : (*store)->Pairings()) controllers.push_back(pairing.ID);
        if (!controllers.empty()) TRY((*store)->RemovePairings(controllers));
    }
    return {};
}

}  // namespace tarnwel::bridge
