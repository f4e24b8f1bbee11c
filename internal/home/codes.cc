/*
 * Holds one code as a hash with a deadline; the first match in Take clears the deadline, so the
 * same code fails the second time.
 */
#include "internal/home/codes.h"

#include <chrono>

#include "platform/crypto/secret.h"

namespace tarnwel::home {

void Codes::Offer(std::string_view code, MonoTime now) {
    const MutexLock lock(mutex);
    sum = crypto::Sha256(AsBytes(code));
    // Take reads a zero deadline as no offer.
    until = code.empty() ? MonoTime{} : now + std::chrono::minutes(2);
}

bool Codes::Take(std::string_view code, MonoTime now) {
    if (code.empty()) return false;
    const auto offered = crypto::Sha256(AsBytes(code));
    const MutexLock lock(mutex);
    if (until == MonoTime{} || now > until || !crypto::SameSecret(offered, sum)) return false;
    until = {};
    return true;
}

}  // namespace tarnwel::home
