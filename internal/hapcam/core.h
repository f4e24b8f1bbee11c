#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "base/mutex.h"
#include "homekit/hap/accessory.h"
#include "internal/hapcam/source.h"

namespace tarnwel::hapcam {

// Home's switches for a whole camera. A secure-video camera has two, and is on while both are on.
//
// Any thread may call it.
class homeSwitches {
public:
    // Call these two before publication. The listeners are called after each write, in the order of
    // the writes. A lock is held meanwhile, so a listener must not write a switch.
    hap::CharacteristicPtr add();
    void listen(std::function<void(bool on)> listener);

    // If the switch ends what you begin, ask again after you have begun it.
    bool on() const { return off == 0; }

private:
    void write(uint32_t bit, bool on);

    std::vector<std::function<void(bool on)>> listeners;
    uint32_t next = 1;
    std::atomic<uint32_t> off = 0;  // a bit for each switch
    Mutex telling;
};

// Shared by all views of one camera. It outlives them.
struct cameraCore {
    Clock& clock;
    Source& source;
    const std::string name;
    const Logf logf;
    std::function<void()> pictureChanged = {};  // called at the end of a view
    homeSwitches home = {};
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
hap::CharacteristicPtr activeSwitch(std::function<void(bool on)> written);  // "Active"; on at first

// Adds a characteristic to a service that is already placed, and so may have its ids.
void append(hap::Service& service, const hap::CharacteristicPtr& added);

std::string wholeSeconds(Duration time);  // "2m5s"

}  // namespace tarnwel::hapcam
