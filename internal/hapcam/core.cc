#include "internal/hapcam/core.h"

#include <array>

#include "base/base64.h"
#include "base/time_text.h"
#include "platform/crypto/random.h"

namespace tarnwel::hapcam {

uint32_t randSSRC() {
    std::array<uint8_t, sizeof(uint32_t)> octets{};
    crypto::SystemRandom().Fill(octets);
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

std::string wholeSeconds(Duration time) {
    return DurationText(std::chrono::round<std::chrono::seconds>(time));
}

}  // namespace tarnwel::hapcam
