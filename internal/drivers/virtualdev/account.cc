/*
 * Checks the settings of a virtual device and keeps a JSON file of the devices that are on. Load
 * fills `on` and copies it to `next`; Save then edits `next` through `commit`, whose write() puts
 * it on the disk and makes it the new `on`. Of reads `on`, so it shows a change once that is
 * written. Load sets `next` outside `commit`, so it must end before the first Save.
 */
#include "internal/drivers/virtualdev/account.h"

#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::virtualdev {

static void Describe(json::Fields& fields, State& state) {
    fields("on", state.On);
    fields("off_at", state.OffAt, json::OmitEmpty);
}

namespace {

constexpr size_t maxLength = 64;  // for IDs and names, in characters
constexpr std::string_view idCharacters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

constexpr std::string_view fileName = "virtual-state.json";

struct content {
    std::map<std::string, State> devices;  // by ID
};

void Describe(json::Fields& fields, content& file) { fields("devices", file.devices); }

}  // namespace

Result<void> Account::Validate() const {
    if (ID.empty() || ID.size() > maxLength || ID.find_first_not_of(idCharacters) != ID.npos) {
        return Error("virtual: ID must be 1–64 ASCII letters, digits, '-' or '_'");
    }
    // The limit counts characters and not bytes: 63 times 'a' and one 'é' are 65 bytes but 64
    // characters, and pass.
    if (Trim(Name).empty() || CountCharacters(Name) > maxLength || !IsUtf8(Name) ||
        HasControl(Name)) {
        return Error(
            "virtual: Name must be nonblank UTF-8, at most 64 characters, without control "
            "characters");
    }
    if (Kind != Switch && Kind != Outlet) return Error("virtual: Kind must be switch or outlet");
    if (Seconds < 0 || Seconds > MaxSeconds) {
        return Error("virtual: AutoOff must be between zero and 24 hours");
    }
    return {};
}

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("name", account.Name);
    fields("kind", account.Kind);
    fields("auto_off_seconds", account.Seconds, json::OmitEmpty);
}

States::States(const std::string& folder, Logf logf)
    : path(files::Join(folder, fileName)), logf(std::move(logf)) {}

Result<void> States::Load(const std::vector<Account>& accounts) {
    const auto text = files::Read(path);
    if (!text && Is(text.error(), system::ErrNotFound)) return {};
    auto file = text ? json::Decode<content>(AsText(*text)) : text.error();
    if (!file) return Wrap(fileName, file.error());

    const MutexLock lock(mutex);
    for (const auto& account : accounts) {
        // An ID that isn't in the file gets a default State here, which is off and so isn't kept.
        if (const auto state = file->devices[account.ID]; state.On) on[account.ID] = state;
    }
    next = on;
    return {};
}

State States::Of(const std::string& id) const {
    const MutexLock lock(mutex);
    const auto found = on.find(id);
    return found == on.end() ? State{} : found->second;
}

Result<void> States::Save(const std::string& id, const State& state) {
    return commit.Run([&] {
        next.erase(id);
        if (state.On) next[id] = state;
    });
}

Result<void> States::write() {
    MutexLock lock(mutex);
    if (next == on) return {};
    lock.Unlock();
    // The mutex is free during the write, so Of doesn't wait for the disk.
    const auto saved = jsonfile::Save(path, content{next}, {.Rights = files::Rights::Private});
    lock.Lock();
    if (saved) {
        on = next;
    } else {
        // Drops the failed change, or the next Save would write it along with its own.
        next = on;
    }
    lock.Unlock();
    // A line is logged when the outcome turns: of the results failed, failed, saved, saved, the
    // first and the third log one.
    const bool wasFailing = std::exchange(failing, !saved);
    if (failing && !wasFailing) {
        logf("virtual: {}; until that works again, switches and outlets can't be changed",
             saved.error());
    } else if (wasFailing && !failing) {
        logf("virtual: switches and outlets can be changed again");
    }
    return saved;
}

}  // namespace tarnwel::virtualdev
