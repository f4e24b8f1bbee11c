/*
 * Keeps unfinished flows in memory, each under a random token. All live equally long, so the order
 * of adding is also the order of expiry, and dropExpired can stop at the first one that is still
 * alive.
 */
#include "internal/ui/pages/pending_adds.h"

#include <algorithm>

#include "base/text.h"
#include "platform/crypto/random.h"

namespace tarnwel::ui::pages {
namespace {

constexpr auto lifetime = std::chrono::minutes(10);
constexpr size_t maxPending = 16;
constexpr size_t tokenOctets = 16;

}  // namespace

PendingAdds::PendingAdds(Clock& clock)
    : clock(clock), expiry(clock, [this] {
          // dropExpired requires the lock, and the timer's callback has to take it itself.
          const MutexLock lock(mutex);
          dropExpired();
      }) {}

std::string PendingAdds::Put(PendingAdd flow) {
    auto token = Hex(crypto::SystemRandom().Octets(tokenOctets));
    const MutexLock lock(mutex);
    if (entries.size() == maxPending) entries.pop_front();
    entries.push_back({token, clock.Now().Mono + lifetime, std::move(flow)});
    // Comes after the push, so that the timer is set even when this entry is the only one.
    dropExpired();
    return token;
}

std::optional<PendingAdd> PendingAdds::Take(std::string_view token) {
    const MutexLock lock(mutex);
    dropExpired();
    const auto found = std::ranges::find(entries, token, &entry::Token);
    if (found == entries.end()) return std::nullopt;
    // Moved out first, because erasing destroys the entry.
    auto flow = std::move(found->Flow);
    entries.erase(found);
    return flow;
}

void PendingAdds::Clear() {
    const MutexLock lock(mutex);
    entries.clear();
}

// Also sets the timer for the next one that expires.
void PendingAdds::dropExpired() {
    const auto now = clock.Now().Mono;
    while (!entries.empty() && entries.front().Expires <= now) entries.pop_front();
    if (!entries.empty()) expiry.SetAt(entries.front().Expires);
}

}  // namespace tarnwel::ui::pages
