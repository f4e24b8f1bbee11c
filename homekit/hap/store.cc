/*
 * Keeps the accessory's identity, pairings and configuration number in one JSON file, and makes
 * and checks the setup data for pairing. OpenFileStore loads the file or makes a new identity, and
 * FileStore then answers reads from memory. Changes run one at a time under `changing`: a new
 * pairing or number is saved as a copy first and then swapped in, while a removal takes effect in
 * memory first. A save that is still owed is tried again later, with the next change and in the
 * destructor.
 */
#include "homekit/hap/store.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/base64.h"
#include "base/late_work.h"
#include "base/text.h"
#include "homekit/secure/secure.h"
#include "platform/crypto/hash.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::pair {

void Describe(json::Fields& fields, Pairing& pairing) {
    // The key passes through a copy of variable length, because the file may hold one that doesn't
    // fit the fixed array.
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
    // 0 means that no number has been given yet; the numbers in use run from 1 to
    // lastConfigNumber.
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

// Six octets of two hex digits and five colons give the 17 characters that idLength asks for.
content newIdentity(crypto::Random& random) {
    content file;
    for (const uint8_t octet : random.Octets(6)) {
        file.id += (file.id.empty() ? "" : ":") + Format("{:02X}", octet);
    }
    file.seed = random.Octets(seedLength);
    return file;
}

class FileStore final : public Store {
public:
    // `id` is declared before `file`, so it is copied from `read` before `read` is moved away.
    FileStore(std::string path, content read, Clock& clock)
        : path(std::move(path)),
          id(read.id),
          file(std::move(read)),
          retry(Context::Root(clock), "hap save", [this](const Context&) {
              const MutexLock alone(changing);
              static_cast<void>(catchUp());
          }) {
        // This copies as many bytes as the file holds, so it relies on the length check in
        // OpenFileStore.
        std::copy(file.seed.begin(), file.seed.end(), seed.begin());
    }

    ~FileStore() override {
        const MutexLock alone(changing);
        static_cast<void>(catchUp());  // the last chance; the failure was reported when it began
    }

    // The id and the seed don't change after construction, so these two need no lock.
    std::string AccessoryID() const override { return id; }
    const crypto::Key25519& PrivateKey() const override { return seed; }
    int LastConfigNumber() const override { return now().config; }

    std::optional<pair::Pairing> Pairing(const std::string& controller) const override {
        const MutexLock lock(mutex);
        const auto place = file.place(controller);
        return place ? std::optional((*file.pairings)[*place]) : std::nullopt;
    }

    std::vector<pair::Pairing> Pairings() const override {
        const MutexLock lock(mutex);
        return file.pairings.value_or(std::vector<pair::Pairing>());
    }

    Result<void> AddPairing(const pair::Pairing& pairing) override {
        const MutexLock alone(changing);
        content next = now();
        if (const auto place = next.place(pairing.ID)) {
            (*next.pairings)[*place] = pairing;
        } else {
            if (!next.pairings) next.pairings.emplace();
            // Only a new controller counts against the limit. With 16 stored, one of them can
            // still be replaced, but a 17th is refused.
            if (next.pairings->size() >= maxPairings) return Error("hap: too many pairings");
            next.pairings->push_back(pairing);
        }
        // After a failure `file` still has the old list, and the retry writes that over whatever
        // reached the disk.
        auto saved = replaceBy(std::move(next));
        if (!saved) keepTrying();  // the failure may have come after the rename
        return saved;
    }

    // Removes from memory before saving, so a removed controller is gone at once even if the disk
    // fails. The result also covers an older save that is still owed, even when nothing was
    // removed now.
    Result<void> RemovePairings(const std::vector<std::string>& controllers) override {
        const MutexLock alone(changing);
        MutexLock lock(mutex);
        const auto isRemoved = [&](const auto& one) {
            return std::ranges::count(controllers, one.ID) > 0;
        };
        if (file.pairings && std::erase_if(*file.pairings, isRemoved) > 0) unsaved = true;
        // catchUp locks `mutex` itself, and readers shouldn't wait for the disk.
        lock.Unlock();
        return catchUp();
    }

    Result<int> ConfigNumber(const std::string& hash) override {
        const MutexLock alone(changing);
        content next = now();
        if (next.configHash == hash && next.config > 0) {
            static_cast<void>(catchUp());  // the number is on the disk either way
            return next.config;
        }
        // 7 is followed by 8, and 65535 by 1. The first number is 1 too.
        next.config = next.config > 0 && next.config < lastConfigNumber ? next.config + 1 : 1;
        next.configHash = hash;
        const auto saved = replaceBy(next);
        if (saved) return next.config;
        const MutexLock lock(mutex);
        // So that a later change raises the number that controllers see now.
        file.config = std::max(file.config, 1);
        return saved.error();
    }

private:
    content now() const {
        const MutexLock lock(mutex);
        return file;
    }

    // Saves and uses `next`. After a failure the store is unchanged.
    Result<void> replaceBy(content next) REQUIRES(changing) {
        TRY(files::MakeFolders(std::string(files::ParentOf(path))));
        TRY(jsonfile::Save(path, next));
        // `next` is the whole content, so one success also settles the saves that failed before.
        unsaved = false;
        const MutexLock lock(mutex);
        file = std::move(next);
        return {};
    }

    // Does nothing when no save is owed. After a failure it sets `retry`, which calls it again,
    // and so on until a save succeeds.
    Result<void> catchUp() REQUIRES(changing) {
        auto saved = unsaved ? replaceBy(now()) : Result<void>();
        if (!saved) keepTrying();
        return saved;
    }

    // A controller that was removed or refused must be gone after a restart. So this tries again.
    void keepTrying() REQUIRES(changing) {
        // Without this the retry would find nothing to do after a failed AddPairing.
        unsaved = true;
        retry.SetAtLatest(std::chrono::minutes(1));
    }

    const std::string path;
    const std::string id;
    secure::Secret seed;  // never changes

    // Held during a change until it is on the disk, which can take seconds. Readers don't wait for
    // that.
    Mutex changing;
    bool unsaved GUARDED_BY(changing) = false;  // the disk may still list a removed controller

    mutable Mutex mutex;             // taken after `changing`
    content file GUARDED_BY(mutex);  // changes only under both

    // Declared last, so it is built after the locks and the content that its callback uses, and
    // destroyed before them.
    LateWork retry;
};

constexpr std::string_view letters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";

std::string digitsOf(std::string_view code) {
    std::string digits(code);
    std::erase_if(digits, [](char c) { return c < '0' || c > '9'; });
    return digits;
}

std::string withDashes(const std::string& digits) {
    return digits.substr(0, 3) + '-' + digits.substr(3, 2) + '-' + digits.substr(5);
}

// The digits must not be empty, since front() needs one. Ten codes repeat a single digit, and two
// more are listed.
bool isForbidden(const std::string& digits) {
    const bool same = digits.find_first_not_of(digits.front()) == digits.npos;
    return same || digits == "12345678" || digits == "87654321";
}

}  // namespace

Result<std::shared_ptr<Store>> OpenFileStore(const std::string& path, Clock& clock,
                                             crypto::Random& random) {
    content file;
    TRY(const bool exists, jsonfile::LoadInto(path, file));
    // The new identity is only in memory until the first successful save.
    if (!exists) file = newIdentity(random);
    // A file that exists but lacks an identity is an error; it is not given a new one.
    if (file.seed.size() != seedLength || file.id.size() != idLength) {
        return Errorf("{}: no accessory identity", path);
    }
    if (file.pairings) {
        // This changes only the memory; the file loses these pairings at the next save.
        std::erase_if(*file.pairings,
                      [](const auto& one) { return one.PublicKey == crypto::Key25519(); });
    }
    return std::shared_ptr<Store>(std::make_shared<FileStore>(path, std::move(file), clock));
}

std::string NewCode(crypto::Random& random) {
    for (;;) {
        const std::string code = withDashes(Format("{:08}", random.Below(100'000'000)));
        if (ValidCode(code)) return code;
    }
}

bool ValidCode(std::string_view code) {
    const std::string digits = digitsOf(code);
    // The length comes first, because withDashes and isForbidden need enough digits. Rebuilding
    // the code then checks the dashes: 03145154 has the right digits but differs from 031-45-154.
    return digits.size() == 8 && code == withDashes(digits) && !isForbidden(digits);
}

std::string NewSetupID(crypto::Random& random) {
    std::string id;
    for (int i = 0; i < 4; i++) id += letters[random.Below(letters.size())];
    return id;
}

std::string SetupURI(std::string_view code, int category, std::string_view setupID) {
    constexpr uint64_t overIp = uint64_t{1} << 28;
    const auto number = ParseNumber<uint64_t>(digitsOf(code)).value_or(0);
    // The mask keeps the payload below 2^39, which is less than 36^9, so nine characters are
    // enough.
    uint64_t payload = (static_cast<uint64_t>(category) & 0xFF) << 31 | overIp | number;
    std::string text(9, '0');
    // Fills in the digits from the right; places that aren't needed become 0.
    for (auto digit = text.rbegin(); digit != text.rend(); digit++) {
        *digit = letters[payload % letters.size()];
        payload /= letters.size();
    }
    return "X-HM://" + text + std::string(setupID);
}

std::string SetupHash(std::string_view setupID, std::string_view accessoryID) {
    const auto sum = crypto::Sha512({AsBytes(setupID), AsBytes(accessoryID)});
    return EncodeBase64(ByteView(sum).first(4));
}

}  // namespace tarnwel::hap
