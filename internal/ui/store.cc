/*
 * Keeps the web page's password hash, setup code, session key and paired senders in one JSON file,
 * and decides whether a password, code, session or sender's token is valid. Store's methods work
 * under one lock on what Current() returns, which first picks up a file that changed on disk, as
 * after Reset, or else retries a failed write. Sessions aren't stored: a token carries its own
 * expiry and opener, signed with the key, so a new key ends them all. Save adopts a change only
 * once it is written, while SaveSoon keeps it in force even if writing fails.
 */
#include "internal/ui/store.h"

#include <algorithm>

#include "base/base64.h"
#include "base/mutex.h"
#include "base/text.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/random.h"
#include "platform/crypto/secret.h"
#include "platform/files/files.h"
#include "platform/json/record.h"

namespace tarnwel::ui {
namespace {

constexpr std::string_view codeAlphabet = "ABCDEFGHJKMNPQRSTVWXYZ23456789";  // no look-alikes
constexpr size_t codeLength = 12;
constexpr size_t codeGroup = 4;
constexpr size_t keySize = 32;
constexpr size_t saltSize = 16;
constexpr size_t hashSize = 32;
constexpr size_t tokenSize = 32;
constexpr size_t senderIDSize = 6;
constexpr size_t maxSenders = 8;

// A session's token is a payload and its HMAC, both in base64url, with a dot between them. The
// payload is the expiry in Unix seconds, a nonce, and the ID of the app that opened the session.
constexpr size_t nonceSize = 16;
// The opener's ID starts here, after 8 octets of expiry and 16 of nonce, so at 24. A payload of
// exactly that length has no opener.
constexpr size_t beforeOpener = sizeof(int64_t) + nonceSize;

struct session {
    int64_t Expires = 0;
    std::string Opener;  // "" if a password opened it
};

// Derives from Sender so that the public part can be copied out without the hash.
struct storedSender : Sender {
    Bytes Hash;  // of its token
};

void Describe(json::Fields& fields, storedSender& sender) {
    fields("id", sender.ID);
    fields("name", sender.Name);
    fields("hash", sender.Hash);
    fields("added", sender.Added);
}

struct content {
    std::string SetupCode;
    Bytes Hash;
    Bytes Salt;
    int Iterations = 0;
    Bytes Key;
    bool WizardDone = false;
    std::vector<storedSender> Senders;
};

// The names are the file's format: renaming one makes existing files lose that value. The key has
// no OmitEmpty, as a file without a full key isn't accepted on reload.
void Describe(json::Fields& fields, content& file) {
    fields("setup_code", file.SetupCode, json::OmitEmpty);
    fields("hash", file.Hash, json::OmitEmpty);
    fields("salt", file.Salt, json::OmitEmpty);
    fields("iterations", file.Iterations, json::OmitEmpty);
    fields("key", file.Key);
    fields("wizard_done", file.WizardDone, json::OmitEmpty);
    fields("senders", file.Senders, json::OmitEmpty);
}

std::string encode(const content& file) { return json::Encode(file, json::Indented) + "\n"; }

Bytes randomOctets(size_t count) { return crypto::SystemRandom().Octets(count); }

std::string newCode() {
    std::string code(codeLength, ' ');
    // Each character is drawn on its own from 30, which gives 30^12 codes, about 5 * 10^17.
    for (char& c : code) c = codeAlphabet[crypto::SystemRandom().Below(codeAlphabet.size())];
    return code;
}

// The content of a new file with only this password.
Result<content> hashPassword(std::string_view password, uint32_t iterations) {
    if (password.size() < MinPassword) {
        return Errorf("the password must be at least {} characters", MinPassword);
    }
    if (password.size() > MaxPassword) return Error("the password is too long");
    const auto salt = randomOctets(saltSize);
    // The key and the setup code stay empty here. TakePassword adds a key before this becomes the
    // content in force. The iterations are stored so that the hash can still be checked after the
    // default changes.
    return content{.Hash = crypto::Pbkdf2Sha256(AsBytes(password), salt, iterations, hashSize),
                   .Salt = salt,
                   .Iterations = static_cast<int>(iterations)};
}

// None unless the token was signed with this key.
std::optional<session> decodeSession(std::string_view token, const Bytes& key) {
    const auto parts = Split(token, '.');
    if (parts.size() != 2) return std::nullopt;
    const auto payload = DecodeBase64Url(parts[0]);
    const auto signature = DecodeBase64Url(parts[1]);
    // The length is checked before ReadBig takes the first 8 octets, and nothing of the payload is
    // used until the signature matches.
    const bool genuine = payload && payload->size() >= beforeOpener && signature &&
                         crypto::SameSecret(*signature, crypto::HmacSha256(key, {*payload}));
    if (!genuine) return std::nullopt;
    return session{ReadBig<int64_t>(*payload), std::string(AsText(*payload).substr(beforeOpener))};
}

// Differs when a file has changed.
struct stamp {
    WallTime Modified;
    uint64_t Size = 0;

    bool operator==(const stamp&) const = default;
};

// None for a path that can't be looked at. Current() then keeps what it has in memory.
std::optional<stamp> stampOf(const std::string& path) {
    const auto entry = files::Look(path);
    if (!entry) return std::nullopt;
    return stamp{entry->Modified, entry->Size};
}

}  // namespace

// The file is read and written under the lock: it is small, and no change may overtake another.
struct Store::state {
    const std::string Path;
    const uint32_t Iterations;

    Mutex Lock;
    content File GUARDED_BY(Lock);
    std::optional<stamp> Stamp GUARDED_BY(Lock);  // when the file was last read or written
    // True while File holds a change that the disk lacks; Current() then tries to write it.
    bool Unsaved GUARDED_BY(Lock) = false;
    bool WasReset GUARDED_BY(Lock) = false;

    // The content, read again if the file has changed.
    content& Current() REQUIRES(Lock) {
        // A changed file takes precedence over a change still unsaved. Save and reload both renew
        // the stamp, so the store's own writes don't cause a reload.
        if (const auto found = stampOf(Path); found && found != Stamp) {
            reload(*found);
        } else if (Unsaved) {
            (void)Save(File);  // the first failure was reported
        }
        return File;
    }

    // Takes the new content only if it can be written.
    Result<void> Save(content changed) REQUIRES(Lock) {
        // Must come first: if writing fails, this returns before File and Stamp are touched.
        TRY(files::Write(Path, AsBytes(encode(changed)), files::Rights::Private));
        Stamp = stampOf(Path);
        File = std::move(changed);
        Unsaved = false;
        return {};
    }

    // Writes `File` after a change to it. The change takes effect even if this fails.
    Result<void> SaveSoon() REQUIRES(Lock) {
        // Passes a copy of File, so a failed write loses nothing. Unsaved then makes the next
        // Current() try again.
        const auto saved = Save(File);
        if (saved) return {};
        Unsaved = true;
        return Detailed(ErrNotSaved, saved.error().Text());
    }

    content Copy() {
        const MutexLock lock(Lock);
        return Current();
    }

    std::string NewSession(WallTime now, std::string_view opener) REQUIRES(Lock) {
        Bytes payload;
        // The expiry goes first, in the order that decodeSession reads. The nonce makes two
        // sessions of the same second and opener differ.
        AppendBig(payload, UnixSeconds(now + SessionLifetime));
        Append(payload, randomOctets(nonceSize));
        Append(payload, AsBytes(opener));
        const auto signature = crypto::HmacSha256(Current().Key, {payload});
        return EncodeBase64Url(payload) + "." + EncodeBase64Url(signature);
    }

    // None once the key has changed or the app that opened the session is unpaired.
    std::optional<session> FindSession(std::string_view token) REQUIRES(Lock) {
        const auto& file = Current();
        auto session = decodeSession(token, file.Key);
        // The opener's ID is looked up among the senders at each use, so forgetting a sender ends
        // its sessions without a new key. Sessions opened by a password have no opener and skip
        // this.
        const bool unpaired = session && !session->Opener.empty() &&
                              std::ranges::count(file.Senders, session->Opener, &Sender::ID) == 0;
        return unpaired ? std::nullopt : session;
    }

    std::optional<session> ValidSession(std::string_view token, WallTime now) REQUIRES(Lock) {
        auto session = FindSession(token);
        // The session is over in the very second of its expiry, not after it.
        return session && UnixSeconds(now) < session->Expires ? session : std::nullopt;
    }

    // Ends the setup code, the sessions and the pairings.
    Result<void> TakePassword(content hashed) REQUIRES(Lock) {
        // The new key voids the tokens signed with the old one. The setup code and senders go
        // because the hashed content has none; whether the wizard was done is carried over.
        hashed.Key = randomOctets(keySize);
        hashed.WizardDone = Current().WizardDone;
        File = std::move(hashed);
        return SaveSoon();
    }

private:
    // A damaged file may be one that is still being written, so the next call reads it again.
    void reload(const stamp& found) REQUIRES(Lock) {
        const auto octets = files::Read(Path);
        // Returning early leaves File and Stamp alone, so the old content stays in force and the
        // stamp still differs at the next call.
        if (!octets) return;
        auto file = json::Decode<content>(AsText(*octets));
        if (!file || file->Key.size() != keySize) return;
        // Only Reset makes a new code.
        if (!file->SetupCode.empty() && file->SetupCode != File.SetupCode) WasReset = true;
        File = std::move(*file);
        // This stamp was taken before reading. If the file changed during the read, the next look
        // finds another stamp and reads once more.
        Stamp = found;
        Unsaved = false;
    }
};

Store::Store(const std::string& path, uint32_t iterations) : own(new state{path, iterations}) {}

Store::~Store() {
    const MutexLock lock(own->Lock);
    own->Current();  // the last chance to save changes
}

Result<std::unique_ptr<Store>> Store::Open(const std::string& path, uint32_t iterations) {
    // Taken before the read, for the same reason as in reload. A missing or undecodable file gives
    // empty content, which gets a key and a code below; other read errors are returned.
    const auto found = stampOf(path);
    const auto octets = files::Read(path);
    if (!octets && !Is(octets.error(), system::ErrNotFound)) return octets.error();
    auto file = octets ? json::Decode<content>(AsText(*octets)).value_or(content{}) : content{};

    const bool needsKey = file.Key.size() != keySize;
    // A new code is needed only if there is neither a code nor a password. With a password, its
    // absence is normal.
    const bool needsCode = file.SetupCode.empty() && file.Hash.empty();
    if (needsKey) file.Key = randomOctets(keySize);
    if (needsCode) file.SetupCode = newCode();

    std::unique_ptr<Store> store(new Store(path, iterations));
    auto& own = *store->own;
    const MutexLock lock(own.Lock);
    own.File = std::move(file);
    own.Stamp = found;
    // A failed write doesn't stop the store from opening: the key and code work from memory, and
    // later calls retry.
    if (needsKey || needsCode) static_cast<void>(own.SaveSoon());  // also with a full disk
    return store;
}

bool Store::NeedsPassword() {
    const MutexLock lock(own->Lock);
    return own->Current().Hash.empty();
}

bool Store::CheckSetupCode(std::string_view typed) {
    auto code = LowerCase(typed);
    // Takes the code as FormatCode shows it or as people type it: "abcd-efgh jkmn" matches
    // ABCDEFGHJKMN.
    std::erase_if(code, [](char c) { return c == '-' || c == ' '; });
    const MutexLock lock(own->Lock);
    const auto wanted = LowerCase(own->Current().SetupCode);
    // Once a password is set the wanted code is empty, and without the first test an empty entry
    // would match it.
    return !wanted.empty() && crypto::SameSecret(AsBytes(code), AsBytes(wanted));
}

bool Store::TakeReset() {
    const MutexLock lock(own->Lock);
    // Notices a reset made on disk since the last call. The exchange below then reports it just
    // once.
    own->Current();
    return std::exchange(own->WasReset, false);
}

Result<void> Store::SetPassword(std::string_view password) {
    // Hashing is slow on purpose, so it happens before the lock is taken and doesn't hold up other
    // calls.
    TRY(auto hashed, hashPassword(password, own->Iterations));
    const MutexLock lock(own->Lock);
    return own->TakePassword(std::move(hashed));
}

Result<void> Store::ChangePassword(std::string_view password, std::string_view session) {
    TRY(auto hashed, hashPassword(password, own->Iterations));
    const MutexLock lock(own->Lock);
    // Looked up after the hashing and under the same lock as the change, so a sign-out that came
    // meanwhile wins.
    if (!own->FindSession(session)) return ErrSignedOut;
    return own->TakePassword(std::move(hashed));
}

bool Store::CheckPassword(std::string_view password) {
    // Works on a copy, to hash without holding the lock. The salt, iterations and length come from
    // the file, not from this store's own setting.
    const auto file = own->Copy();
    if (file.Hash.empty() || file.Iterations <= 0 || password.size() > MaxPassword) return false;
    const auto hash = crypto::Pbkdf2Sha256(
        AsBytes(password), file.Salt, static_cast<uint32_t>(file.Iterations), file.Hash.size());
    return crypto::SameSecret(hash, own->Copy().Hash);  // it may have changed meanwhile
}

std::string Store::NewSession(WallTime now, std::string_view opener) {
    const MutexLock lock(own->Lock);
    return own->NewSession(now, opener);
}

std::string Store::RenewSession(std::string_view token, WallTime now) {
    const MutexLock lock(own->Lock);
    const auto session = own->ValidSession(token, now);
    // The new token keeps the opener, so unpairing the app ends renewed sessions too. The old
    // token isn't revoked and runs to its own expiry.
    return session ? own->NewSession(now, session->Opener) : "";
}

bool Store::ValidSession(std::string_view token, WallTime now) {
    const MutexLock lock(own->Lock);
    return own->ValidSession(token, now).has_value();
}

Result<void> Store::SignOutEverywhere() {
    const MutexLock lock(own->Lock);
    own->Current().Key = randomOctets(keySize);
    return own->SaveSoon();
}

bool Store::WizardDone() {
    const MutexLock lock(own->Lock);
    return own->Current().WizardDone;
}

Result<void> Store::SetWizardDone() {
    const MutexLock lock(own->Lock);
    // Changes a copy, so that if Save fails the wizard still counts as not done.
    auto file = own->Current();
    if (file.WizardDone) return {};
    file.WizardDone = true;
    return own->Save(std::move(file));
}

// The token leaves here once, in the returned pairing; the file gets only its hash, so it can't be
// shown again later.
Result<Store::Pairing> Store::AddSender(const std::string& name, WallTime now) {
    const Pairing pairing{
        .Sender = {Hex(randomOctets(senderIDSize)), name, FromUnix(UnixSeconds(now))},
        .Token = EncodeBase64Url(randomOctets(tokenSize)),
    };
    const MutexLock lock(own->Lock);
    auto file = own->Current();
    // Pairing again under the same name replaces the old entry, before the limit is applied, so
    // that it doesn't push out another sender. New ones go to the end, so with eight others the
    // first, the oldest, is dropped.
    std::erase_if(file.Senders, [&](const Sender& sender) { return sender.Name == name; });
    while (file.Senders.size() >= maxSenders) file.Senders.erase(file.Senders.begin());
    file.Senders.push_back({pairing.Sender, Copy(crypto::Sha256(AsBytes(pairing.Token)))});
    TRY(own->Save(std::move(file)));
    return pairing;
}

std::optional<Sender> Store::SenderFor(std::string_view token) {
    if (token.empty()) return std::nullopt;
    const auto hash = crypto::Sha256(AsBytes(token));
    const MutexLock lock(own->Lock);
    for (const auto& sender : own->Current().Senders) {
        // The cast copies just the public part and leaves the hash behind.
        if (crypto::SameSecret(hash, sender.Hash)) return static_cast<const Sender&>(sender);
    }
    return std::nullopt;
}

std::vector<Sender> Store::Senders() {
    const MutexLock lock(own->Lock);
    const auto& senders = own->Current().Senders;
    return {senders.begin(), senders.end()};
}

Result<bool> Store::ForgetSender(std::string_view id) {
    const MutexLock lock(own->Lock);
    const auto hasID = [&](const Sender& sender) { return sender.ID == id; };
    // Erases from the content in force, not from a copy. If saving fails, the caller gets the
    // error although the sender is already gone from memory.
    if (std::erase_if(own->Current().Senders, hasID) == 0) return false;
    TRY(own->SaveSoon());
    return true;
}

// Reads the file without a Store and without changing it. The text is empty once a password has
// been set.
Result<std::string> ReadSetupCode(const std::string& path) {
    TRY(const auto octets, files::Read(path));
    const auto file = json::Decode<content>(AsText(octets));
    if (!file) return Wrap(files::NameOf(path), file.error());
    return file->SetupCode;
}

Result<std::string> Reset(const std::string& path) {
    TRY(const auto octets, files::Read(path));
    content before;
    (void)json::DecodeInto(AsText(octets), before);  // a damaged file is one reason to reset
    // Leaves out the password and the senders, and the new key ends the sessions. A running Store
    // sees the changed file at its next call and takes the unfamiliar code as a reset.
    const content file{
        .SetupCode = newCode(), .Key = randomOctets(keySize), .WizardDone = before.WizardDone};
    // Overwrites it in place, so that the service still owns the file when root does this.
    TRY(files::Overwrite(path, AsBytes(encode(file))));
    return file.SetupCode;
}

std::string FormatCode(std::string_view code) {
    std::string text;
    // Puts a hyphen before each group but the first: 12 characters give starts at 0, 4 and 8, as
    // in ABCD-EFGH-JKMN. A shorter rest forms the last group.
    for (size_t at = 0; at < code.size(); at += codeGroup) {
        if (at > 0) text += '-';
        text += code.substr(at, codeGroup);
    }
    return text;
}

}  // namespace tarnwel::ui
