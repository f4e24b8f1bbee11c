#include "internal/driver/renewed_tokens.h"

#include <algorithm>

#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::driver {
namespace {

constexpr std::string_view fileName = "renewed-sign-ins.json";

constexpr ErrorKind errSuperseded{"a newer sign-in has replaced the token"};

// Whether the value is this token, or a record with it.
bool holds(const json::Value& value, const std::string& token) {
    const json::Value text(token);
    if (token.empty()) return false;
    return value == text || std::ranges::count(value.Members(), text, &json::Member::Value) > 0;
}

// Replaces the old token at any depth of the value. False if it isn't there.
bool replace(json::Value& in, const RenewedToken& token) {
    bool found = in.Is() == token.Latest.Is() && holds(in, token.Saved);
    if (found) {
        in = token.Latest;
    } else if (in.Is() == json::Kind::List) {
        for (auto& item : in.MakeList()) found |= replace(item, token);
    } else if (in.Is() == json::Kind::Object) {
        for (auto& member : in.MakeObject()) found |= replace(member.Value, token);
    }
    return found;
}

Result<void> replace(accounts::Lists& lists, const RenewedToken& token) {
    TRY(auto records, lists.Get<json::Value>(token.Driver));
    bool found = false;
    for (auto& record : records) found |= replace(record, token);
    if (!found) return errSuperseded;
    lists.Set(token.Driver, records);
    return {};
}

// Fails if the token must wait.
Result<void> save(const World& world, const RenewedToken& token) {
    auto saved = world.File.Change([&](accounts::Lists& lists) { return replace(lists, token); });
    if (!saved && Is(saved.error(), errSuperseded)) return {};
    return saved;
}

}  // namespace

void Describe(json::Fields& fields, RenewedToken& token) {
    fields("driver", token.Driver);
    fields("saved", token.Saved);
    fields("latest", token.Latest);
}

void RenewedTokens::Save(const World& world, const RenewedToken& token) {
    const MutexLock lock(mutex);
    // After several renewals in a row, the file still has the first token.
    auto own = std::ranges::find_if(waiting, [&](const RenewedToken& earlier) {
        return earlier.Driver == token.Driver && holds(earlier.Latest, token.Saved);
    });
    if (own == waiting.end()) own = waiting.insert(own, token);
    own->Latest = token.Latest;
    if (const auto saved = save(world, *own); !saved) {
        world.Logf("{}: the new refresh token isn't saved yet: {}", token.Driver, saved.error());
        if (saver) saver->Save();
        return;
    }
    waiting.erase(own);
}

Result<accounts::Lists> RenewedTokens::Load(const World& world) {
    const MutexLock lock(mutex);
    TRY(auto lists, world.File.Load());
    for (const auto& token : waiting) (void)replace(lists, token);
    return lists;
}

Result<void> RenewedTokens::Flush(const World& world) {
    const MutexLock lock(mutex);
    std::erase_if(waiting,
                  [&](const RenewedToken& token) { return save(world, token).has_value(); });
    const auto path = files::Join(world.Dir, fileName);
    if (waiting.empty()) {
        if (files::Exists(path)) (void)files::Remove(path);
        return {};
    }
    // If the disk refuses this file too, the tokens are only in memory.
    const auto kept = jsonfile::Load<std::vector<RenewedToken>>(path);
    if (!kept || *kept != waiting) (void)jsonfile::Save(path, waiting);
    return Error("accounts.json can't be written");
}

void RenewedTokens::Start(const World& world, Clock& clock) {
    const auto kept = jsonfile::Load<std::vector<RenewedToken>>(files::Join(world.Dir, fileName));
    if (!kept) world.Logf(kept.error().Text());
    const MutexLock lock(mutex);
    if (kept) waiting.insert(waiting.end(), kept->begin(), kept->end());
    saver = std::make_unique<Saver>(
        clock, "renewed sign-ins", [this, world] { return Flush(world); }, world.Logf);
    if (!waiting.empty()) saver->Save();
}

void RenewedTokens::Stop() {
    MutexLock lock(mutex);
    const auto last = std::move(saver);
    lock.Unlock();
}

}  // namespace tarnwel::driver
