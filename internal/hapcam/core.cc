/*
 * Shared parts of a camera: the switches that turn it on and off as a whole, the decoding of what
 * a controller writes, and makers for characteristics. The switches share one word in which a set
 * bit means "off", so the camera is on only while that word is 0. A write changes its bit and then
 * tells the listeners the combined state, both under one lock.
 */
#include "internal/hapcam/core.h"

#include <array>

#include "base/base64.h"
#include "base/time_text.h"
#include "homekit/hap/makers.h"
#include "platform/crypto/random.h"

namespace tarnwel::hapcam {

hap::CharacteristicPtr homeSwitches::add() {
    // Each switch owns one bit: the first gets 1, the second 2. If only the second is off, `off`
    // is 2 and the camera counts as off.
    const auto bit = std::exchange(next, next << 1);
    return onSwitch(hap::HomeKitCameraActive(), [this, bit](bool on) { write(bit, on); });
}

void homeSwitches::listen(std::function<void(bool on)> listener) {
    listeners.push_back(std::move(listener));
}

void homeSwitches::write(uint32_t bit, bool written) {
    const MutexLock lock(telling);
    if (written) {
        off &= ~bit;
    } else {
        off |= bit;
    }
    for (const auto& tell : listeners) tell(on());
}

uint32_t randSSRC() {
    std::array<uint8_t, sizeof(uint32_t)> octets{};
    crypto::SystemRandom().Fill(octets);
    // Setting the lowest bit is what keeps the result from being 0.
    return ReadBig<uint32_t>(octets) | 1;
}

Result<Bytes> tlvValue(const hap::Value& written) {
    if (written.Octets() != nullptr) return *written.Octets();
    auto octets = written.Text() != nullptr ? DecodeBase64(*written.Text()) : std::nullopt;
    if (!octets) return hap::Fail(hap::Status::InvalidValue);
    return std::move(*octets);
}

hap::CharacteristicPtr onSwitch(hap::CharacteristicPtr characteristic,
                                std::function<void(bool on)> written) {
    characteristic->OnWrite = [written = std::move(written)](const hap::Value& value) {
        written(value.TruthOr() || value.WholeOr() != 0);
        return Result<void>();
    };
    return characteristic;
}

hap::CharacteristicPtr activeSwitch(std::function<void(bool on)> written) {
    constexpr hap::EnumMaker maker{
        .Type = hap::characteristic::Active, .Perms = hap::ReadWriteNotify, .Initial = 1};
    return onSwitch(maker(), std::move(written));
}

void append(hap::Service& service, const hap::CharacteristicPtr& added) {
    // If the last characteristic has the id 12, the new one gets 13. An id of 0 means that none
    // have been given yet, and then the new one is left as it is.
    const uint64_t before = service.Chars.empty() ? service.IID : service.Chars.back()->IID;
    if (before != 0) added->IID = before + 1;
    service.Chars.push_back(added);
}

std::string wholeSeconds(Duration time) {
    return DurationText(std::chrono::round<std::chrono::seconds>(time));
}

}  // namespace tarnwel::hapcam
