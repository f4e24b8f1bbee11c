#include <algorithm>
#include <utility>

#include "base/text.h"
#include "base/threads.h"
#include "base/wait.h"
#include "homekit/hap/store.h"
#include "homekit/secure/secure.h"
#include "platform/files/files.h"
#include "platform/json/record.h"

namespace tarnwel::pair {

void Describe(json::Fields& fields, Pairing& pairing) {
    Bytes key = Copy(pairing.PublicKey);
    fields("id", pairing.ID);
    fields("publicKey", key);
    fields("admin", pairing.Admin);
    // A key of another length is invalid. When the file is read, a pairing without a key is left
    // out.
    if (key.size() == pairing.PublicKey.size()) {
        std::copy(key.begin(), key.end(), pairing.PublicKey.begin());
    }
}

}  // namespace tarnwel::pair

namespace tarnwel::hap {

namespace {

constexpr size_t maxPairings = 16;
constexpr int lastConfigNumber = 65535;
constexpr size_t idLength = 17;  // "11:22:33:44:55:66"
constexpr size_t seedLength = 32;

struct content {
    std::string id;
    Bytes seed;
    std::optional<std::vector<pair::Pairing>> pairings;  // null until the first is stored
    int config = 0;
    std::string configHash;

    // The controller's index among the pairings.
    std::optional<size_t> place(const std::string& controller) const {
        for (size_t i = 0; pairings && i < pairings->size(); i++) {
            if ((*pairings)[i].ID == controller) return i;
        }
        return {};
    }
};

void Describe(json::Fields& fields, content& file) {
    fields("id", file.id);
    fields("seed", file.seed);
    fields("pairings", file.pairings);
    fields("config", file.config);
    fields("configHash", file.configHash);
}

content newIdentity(crypto::Random& random) {
    content file;
    for (const uint8_t octet : random.Octets(6)) {
        file.id += (file.id.empty() ? "" : ":") + Format("{:02X}", octet);
    }
    file.seed = random.Octets(seedLength);
    return file;
}

Result<content> decode(ByteView text) {
    TRY(auto file, json::Decode<content>(AsText(text)));
    if (file.seed.size() != seedLength || file.id.size() != idLength) {
        return Error("no accessory identity");
    }
    if (file.pairings) {
        std::erase_if(*file.pairings,
                      [](const auto& one) { return one.PublicKey == crypto::Key25519(); });
    }
    return file;
}

Result<void> write(const std::string& path, const content& file) {
    TRY(files::MakeFolders(std::string(files::ParentOf(path))));
    return files::Write(path, AsBytes(json::Encode(file, json::Indented) + "\n"));
}

class FileStore final : public Store {
public:
    FileStore(std::string path, content read, Clock& clock);
    ~FileStore() override;

    std::string AccessoryID() const override { return id; }
    const crypto::Key25519& PrivateKey() const override { return seed; }
    std::optional<pair::Pairing> Pairing(const std::string& controller) const override;
    std::vector<pair::Pairing> Pairings() const override;
    Result<void> AddPairing(const pair::Pairing& pairing) override;
    Result<void> RemovePairings(const std::vector<std::string>& controllers) override;
    Result<int> ConfigNumber(const std::string& hash) override;
    int LastConfigNumber() const override { return now().config; }

private:
    content now() const;
    Result<void> replaceBy(content next) REQUIRES(changing);
    Result<void> catchUp() REQUIRES(changing);
    void keepTrying() REQUIRES(changing);
    void tryEveryMinute();

    const std::string path;
    const std::string id;
    secure::Secret seed;  // never changes

    // Held during a change until it is on the disk, which can take seconds. Readers don't wait for
    // that.
    Mutex changing;
    bool unsaved GUARDED_BY(changing) = false;  // the disk may still list a removed controller
    bool trying GUARDED_BY(changing) = false;   // tryEveryMinute is at work

    mutable Mutex mutex;             // taken after `changing`
    content file GUARDED_BY(mutex);  // changes only under both

    Scope life;
    Threads retry;
};

FileStore::FileStore(std::string path, content read, Clock& clock)
    : path(std::move(path)), id(read.id), file(std::move(read)), life(Context::Root(clock)) {
    std::copy(file.seed.begin(), file.seed.end(), seed.begin());
}

FileStore::~FileStore() {
    life.Cancel();
    retry.Join();
    const MutexLock alone(changing);
    static_cast<void>(catchUp());  // the last chance; the failure was reported when it began
}

std::optional<pair::Pairing> FileStore::Pairing(const std::string& controller) const {
    const MutexLock lock(mutex);
    const auto place = file.place(controller);
    return place ? std::optional((*file.pairings)[*place]) : std::nullopt;
}

std::vector<pair::Pairing> FileStore::Pairings() const {
    const MutexLock lock(mutex);
    return file.pairings.value_or(std::vector<pair::Pairing>());
}

content FileStore::now() const {
    const MutexLock lock(mutex);
    return file;
}

Result<void> FileStore::AddPairing(const pair::Pairing& pairing) {
    const MutexLock alone(changing);
    content next = now();
    if (const auto place = next.place(pairing.ID)) {
        (*next.pairings)[*place] = pairing;
    } else {
        if (!next.pairings) next.pairings.emplace();
        if (next.pairings->size() >= maxPairings) return ErrTooManyPairings;
        next.pairings->push_back(pairing);
    }
    auto saved = replaceBy(std::move(next));
    if (!saved) keepTrying();  // the failure may have come after the rename
    return saved;
}

Result<void> FileStore::RemovePairings(const std::vector<std::string>& controllers) {
    const MutexLock alone(changing);
    MutexLock lock(mutex);
    const auto isRemoved = [&](const auto& one) {
        return std::ranges::count(controllers, one.ID) > 0;
    };
    if (file.pairings && std::erase_if(*file.pairings, isRemoved) > 0) unsaved = true;
    lock.Unlock();
    auto saved = catchUp();
    if (!saved) keepTrying();
    return saved;
}

Result<int> FileStore::ConfigNumber(const std::string& hash) {
    const MutexLock alone(changing);
    content next = now();
    if (next.configHash == hash && next.config > 0) {
        static_cast<void>(catchUp());  // the number is on the disk either way
        return next.config;
    }
    next.config = next.config > 0 && next.config < lastConfigNumber ? next.config + 1 : 1;
    next.configHash = hash;
    const auto saved = replaceBy(next);
    if (saved) return next.config;
    const MutexLock lock(mutex);
    // So that a later change raises the number that controllers see now.
    file.config = std::max(file.config, 1);
    return saved.error();
}

// Saves and uses `next`. After a failure the store is unchanged.
Result<void> FileStore::replaceBy(content next) {
    TRY(write(path, next));
    unsaved = false;
    const MutexLock lock(mutex);
    file = std::move(next);
    return {};
}

Result<void> FileStore::catchUp() { return unsaved ? replaceBy(now()) : Result<void>(); }

// A controller that was removed or refused must not be there after a restart. So this tries again.
void FileStore::keepTrying() {
    unsaved = true;
    if (!trying) trying = retry.Start("hap save", [this] { tryEveryMinute(); });
}

void FileStore::tryEveryMinute() {
    while (Sleep(life, std::chrono::minutes(1))) {
        const MutexLock alone(changing);
        trying = !catchUp();
        if (!trying) return;
    }
}

}  // namespace

Result<std::shared_ptr<Store>> OpenFileStore(const std::string& path, Clock& clock,
                                             crypto::Random& random) {
    const auto text = files::Read(path);
    if (!text && !Is(text.error(), system::ErrNotFound)) return text.error();
    auto file = text ? decode(*text) : newIdentity(random);
    if (!file) return Wrap(path, file.error());
    return std::shared_ptr<Store>(std::make_shared<FileStore>(path, std::move(*file), clock));
}

}  // namespace tarnwel::hap
