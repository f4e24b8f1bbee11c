#include "internal/driver/unsaved.h"

#include <algorithm>

#include "base/text.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::driver {
namespace {

constexpr std::string_view fileName = "renewed-sign-ins.json";

// Replaces the text at any depth of the value. False if it isn't there.
bool replaceText(json::Value& in, const std::string& from, const std::string& to) {
    bool found = false;
    if (in.Is() == json::Kind::List) {
        for (auto& item : in.MakeList()) found |= replaceText(item, from, to);
    } else if (in.Is() == json::Kind::Object) {
        for (auto& member : in.MakeObject()) found |= replaceText(member.Value, from, to);
    } else if (in == json::Value(from)) {
        in = to;
        found = true;
    }
    return found;
}

// Tries to save the token. A newer sign-in that has replaced the old token wins.
bool isStillUnsaved(const World& world, const RenewedToken& token) {
    const auto saved = world.File.Change([&](accounts::Lists& lists) -> Result<void> {
        TRY(auto records, lists.Get<json::Value>(token.Driver));
        bool found = false;
        for (auto& record : records) found |= replaceText(record, token.Saved, token.Latest);
        if (!found) return Error("superseded");
        lists.Set(token.Driver, records);
        return {};
    });
    return !saved &&
           (Is(saved.error(), accounts::ErrUnsaved) || Is(saved.error(), accounts::ErrUnreadable));
}

}  // namespace

void Describe(json::Fields& fields, RenewedToken& token) {
    fields("driver", token.Driver);
    fields("saved", token.Saved);
    fields("latest", token.Latest);
}

void Unsaved::Put(const RenewedToken& token) {
    const MutexLock lock(mutex);
    const auto earlier = std::ranges::find_if(tokens, [&](const RenewedToken& one) {
        return one.Driver == token.Driver && one.Latest == token.Saved;
    });
    if (earlier != tokens.end()) {
        earlier->Latest = token.Latest;
    } else {
        tokens.push_back(token);
    }
    if (saver) saver->Save();
}

std::vector<RenewedToken> Unsaved::all() const {
    const MutexLock lock(mutex);
    return tokens;
}

Result<void> Unsaved::Flush(const World& world) {
    for (const auto& token : all()) {
        if (isStillUnsaved(world, token)) continue;
        const MutexLock lock(mutex);
        std::erase(tokens, token);
        for (auto& renewed : tokens) {  // tokens that were renewed meanwhile
            if (renewed.Driver == token.Driver && renewed.Saved == token.Saved) {
                renewed.Saved = token.Latest;
            }
        }
    }
    keep(world);
    if (!all().empty()) return Error("accounts.json can't be written");
    return {};
}

void Unsaved::Start(const World& world, Clock& clock) {
    const auto kept = jsonfile::Load<std::vector<RenewedToken>>(files::Join(world.Dir, fileName));
    if (!kept) world.Logf(kept.error().Text());
    for (const auto& token : kept.value_or(std::vector<RenewedToken>())) Put(token);
    if (!all().empty()) (void)Flush(world);

    const MutexLock lock(mutex);
    saver = std::make_unique<Saver>(
        clock, "renewed sign-ins", [this, world] { return Flush(world); }, world.Logf);
    if (!tokens.empty()) saver->Save();
}

void Unsaved::Stop() {
    MutexLock lock(mutex);
    const auto last = std::move(saver);
    lock.Unlock();
}

// If the disk refuses this file too, the tokens are only in memory.
void Unsaved::keep(const World& world) {
    const auto path = files::Join(world.Dir, fileName);
    const MutexLock turn(keeping);
    const auto now = all();
    if (now.empty()) {
        if (files::Exists(path)) (void)files::Remove(path);
    } else if (jsonfile::Load<std::vector<RenewedToken>>(path).value_or(
                   std::vector<RenewedToken>()) != now) {
        (void)jsonfile::Save(path, now);
    }
}

}  // namespace tarnwel::driver
