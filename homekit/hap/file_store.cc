#include <algorithm>
#include <utility>

#include "base/text.h"
#include "homekit/hap/store.h"
#include "platform/files/files.h"
#include "platform/json/record.h"

namespace tarnwel::pair {

void Describe(json::Fields& fields, Pairing& pairing) {
    Bytes key(pairing.PublicKey.begin(), pairing.PublicKey.end());
    fields("id", pairing.ID);
    fields("publicKey", key);
    fields("admin", pairing.Admin);
    // Of another length it is no key; FileStore leaves out a pairing without one.
    if (key.size() == pairing.PublicKey.size()) {
        std::copy(key.begin(), key.end(), pairing.PublicKey.begin());
    }
}

}  // namespace tarnwel::pair

namespace tarnwel::hap {

namespace {

constexpr size_t mostPairings = 16;

}  // namespace

struct FileStore::content {
    std::string id;
    Bytes seed;
    std::optional<std::vector<pair::Pairing>> pairings;  // null until the first is stored
    int config = 0;
    std::string configHash;

    pair::Pairing* find(const std::string& controller) {
        if (!pairings) return nullptr;
        const auto found = std::find_if(pairings->begin(), pairings->end(),
                                        [&](const auto& one) { return one.ID == controller; });
        return found == pairings->end() ? nullptr : &*found;
    }

    friend void Describe(json::Fields& fields, content& file) {
        fields("id", file.id);
        fields("seed", file.seed);
        fields("pairings", file.pairings);
        fields("config", file.config);
        fields("configHash", file.configHash);
    }
};

FileStore::FileStore(std::string path, Clock& clock)
    : path(std::move(path)), file(std::make_unique<content>()), life(Context::Root(clock)) {}

FileStore::~FileStore() {
    life.Cancel();
    Thread last;
    {
        const MutexLock lock(mutex);
        last = std::move(retry);
    }
}

Result<std::shared_ptr<FileStore>> FileStore::Open(const std::string& path, Clock& clock,
                                                   crypto::Random& random) {
    std::shared_ptr<FileStore> store(new FileStore(path, clock));
    const MutexLock lock(store->mutex);
    content& file = *store->file;
    const auto text = files::Read(path);
    if (text) {
        auto decoded = json::Decode<content>(AsText(*text));
        if (!decoded) return Wrap(path, decoded.error());
        file = std::move(*decoded);
        if (file.seed.size() != store->seed.size() || file.id.size() != 17) {
            return Error(path + ": no accessory identity");
        }
        if (file.pairings) {
            std::erase_if(*file.pairings,
                          [](const auto& one) { return one.PublicKey == crypto::Key25519(); });
        }
    } else if (Is(text.error(), system::ErrNotFound)) {
        for (const uint8_t octet : random.Octets(6)) {
            file.id += (file.id.empty() ? "" : ":") + Format("{:02X}", octet);
        }
        file.seed = random.Octets(store->seed.size());
        TRY(store->save());
    } else {
        return text.error();
    }
    store->id = file.id;
    std::copy(file.seed.begin(), file.seed.end(), store->seed.begin());
    return store;
}

Result<void> FileStore::save() {
    TRY(files::MakeFolders(std::string(files::ParentOf(path))));
    TRY(files::Write(path, AsBytes(json::Encode(*file, json::Indented) + "\n")));
    unsaved = false;
    return {};
}

std::optional<pair::Pairing> FileStore::Pairing(const std::string& controller) const {
    const MutexLock lock(mutex);
    const auto* found = file->find(controller);
    return found != nullptr ? std::optional(*found) : std::nullopt;
}

std::vector<pair::Pairing> FileStore::Pairings() const {
    const MutexLock lock(mutex);
    return file->pairings.value_or(std::vector<pair::Pairing>());
}

Result<void> FileStore::AddPairing(const pair::Pairing& pairing) {
    const MutexLock lock(mutex);
    const auto before = file->pairings;
    if (auto* known = file->find(pairing.ID)) {
        *known = pairing;
    } else {
        if (!file->pairings) file->pairings.emplace();
        if (file->pairings->size() >= mostPairings) return ErrTooManyPairings;
        file->pairings->push_back(pairing);
    }
    auto saved = save();
    if (!saved) file->pairings = before;
    return saved;
}

Result<void> FileStore::RemovePairing(const std::string& controller) {
    const MutexLock lock(mutex);
    if (file->find(controller) != nullptr) {
        std::erase_if(*file->pairings, [&](const auto& one) { return one.ID == controller; });
        unsaved = true;
    }
    if (!unsaved) return {};
    auto saved = save();
    if (!saved && !std::exchange(retrying, true)) {
        retry = Thread("hap save", [this] { saveAgain(life); });
    }
    return saved;
}

// A controller that was removed must not be back after a restart.
void FileStore::saveAgain(const Context& context) {
    while (Sleep(context, std::chrono::minutes(1))) {
        const MutexLock lock(mutex);
        if (unsaved && !save()) continue;
        retrying = false;
        return;
    }
}

Result<int> FileStore::ConfigNumber(const std::string& hash) {
    const MutexLock lock(mutex);
    if (file->configHash == hash && file->config > 0) return file->config;
    const int config = file->config;
    auto earlier = std::exchange(file->configHash, hash);
    file->config = config >= 65535 ? 1 : config + 1;
    if (auto saved = save(); !saved) {
        file->config = config;
        file->configHash = std::move(earlier);
        return saved.error();
    }
    return file->config;
}

}  // namespace tarnwel::hap
