#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "base/log.h"
#include "homekit/hap/accessory.h"
#include "internal/hapcam/source.h"

namespace tarnwel::hapcam {

// Shared by all views of one camera. It outlives them.
struct cameraCore {
    Clock& clock;
    Source& source;
    const std::string name;
    const Logf logf;
    std::function<void()> refreshPicture = {};  // called at the end of a view
    std::atomic<bool> micOff = false;
    std::atomic<bool> speakerOff = false;
};

inline constexpr Duration keyFramePeriod = std::chrono::seconds(10);
inline constexpr Duration minKeyFrameGap = std::chrono::seconds(2);  // after lost packets

// Reasons for the end of a view, for the log.
namespace ending {
inline constexpr char closedByHome[] = "Home closed it";
inline constexpr char cameraOff[] = "Home turned the camera off";
inline constexpr char notStarted[] = "the camera didn't start it";
inline constexpr char endedByCamera[] = "the camera ended it";
inline constexpr char helperStopped[] = "the helper stopped";
inline constexpr char helperFailed[] = "the helper failed";  // no thread, no memory
}  // namespace ending

uint32_t randSSRC();  // never 0; also used as a stream's first timestamp

// The octets that a controller wrote. Fails with the status InvalidValue.
Result<Bytes> tlvValue(const hap::Value& written);

// The same, parsed with `parse`. Its errors become that status too.
template <class Parsed>
Result<Parsed> parseWritten(const hap::Value& written, Result<Parsed> (*parse)(ByteView)) {
    TRY(const auto octets, tlvValue(written));
    auto parsed = parse(octets);
    if (!parsed) return hap::Fail(hap::Status::InvalidValue);
    return parsed;
}

// Calls `written` when Home writes the characteristic, which is a truth value or 0 and 1.
hap::CharacteristicPtr onSwitch(hap::CharacteristicPtr characteristic,
                                std::function<void(bool on)> written);

std::string wholeSeconds(Duration time);  // "2m5s"

}  // namespace tarnwel::hapcam
