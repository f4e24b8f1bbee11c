/*
 * Builds the JSON object that goes along with a registration. One part, with the app's names, the
 * serial and a list of permissions, is covered by a signature, which is added next to it. A second
 * list of permissions stands outside the signed part, so it can change without a new signature.
 */
#include "internal/drivers/lgwebos/manifest.h"

#include "base/text.h"
#include "internal/driver/kit/setting.h"

namespace tarnwel::lgwebos {
namespace {

using driver::Setting;
using json::Value;

// The names and the serial go into the signed part. Whoever sets one of them to another value also
// needs a signature made for the new text.
constexpr Setting appName{"TARNWEL_LG_APP_NAME", "LG Remote App"};
constexpr Setting koreanAppName{"TARNWEL_LG_APP_NAME_KO", "리모컨 앱"};
constexpr Setting pseudoAppName{"TARNWEL_LG_APP_NAME_ZXX", "ЛГ Rэмotэ AПП"};
constexpr Setting serial{"TARNWEL_LG_SERIAL", "2f930e2d2cfe083771f68e4fe7bb07"};
constexpr Setting signature{
    "TARNWEL_LG_SIGNATURE",
    "eyJhbGdvcml0aG0iOiJSU0EtU0hBMjU2Iiwia2V5SWQiOiJ0ZXN0LXNpZ25pbmctY2VydCIsInNpZ25hdHVyZVZlcn"
    "Npb24iOjF9.hrVRgjCwXVvE2OOSpDZ58hR+59aFNwYDyjQgKk3auukd7pcegmE2CzPCa0bJ0ZsRAcKkCTJrWo5iDzN"
    "hMBWRyaMOv5zWSrthlf7G128qvIlpMT0YNY+n/FaOHE73uLrS/g7swl3/qH/BGFG2Hu4RlL48eb3lLKqTt2xKHdCs6"
    "Cd4RMfJPYnzgvI4BNrFUKsjkcu+WD4OO2A27Pq1n50cMchmcaXadJhGrOqH5YmHdOCj5NSHzJYrsW0HPlpuAx/ECMe"
    "IZYDh6RMqaFM2DXzdKX9NmmyqzJ3o/0lkk/N97gfVRLW5hA29yeAwaCViZNCP8iC9aO0q9fQojoa7NQnAtw=="};

// This becomes a list in the same order inside the signed part, so don't add, drop or sort words
// here.
constexpr std::string_view signedPermissions =
    "TEST_SECURE CONTROL_INPUT_TEXT CONTROL_MOUSE_AND_KEYBOARD READ_INSTALLED_APPS READ_LGE_SDX "
    "READ_NOTIFICATIONS SEARCH WRITE_SETTINGS WRITE_NOTIFICATION_ALERT CONTROL_POWER "
    "READ_CURRENT_CHANNEL READ_RUNNING_APPS READ_UPDATE_INFO UPDATE_FROM_REMOTE_APP "
    "READ_LGE_TV_INPUT_EVENTS READ_TV_CURRENT_TIME";
// A request that needs a further permission gets it in this list. The pieces are joined without a
// separator, so each line but the last must end with a space, or two words would merge into one.
constexpr std::string_view permissions =
    "LAUNCH LAUNCH_WEBAPP APP_TO_APP CLOSE TEST_OPEN TEST_PROTECTED CONTROL_AUDIO CONTROL_DISPLAY "
    "CONTROL_INPUT_JOYSTICK CONTROL_INPUT_MEDIA_RECORDING CONTROL_INPUT_MEDIA_PLAYBACK "
    "CONTROL_INPUT_TV CONTROL_POWER READ_APP_STATUS READ_CURRENT_CHANNEL READ_INPUT_DEVICE_LIST "
    "READ_NETWORK_STATE READ_RUNNING_APPS READ_TV_CHANNEL_LIST WRITE_NOTIFICATION_TOAST "
    "READ_POWER_STATE READ_COUNTRY_INFO CONTROL_MOUSE_AND_KEYBOARD READ_INSTALLED_APPS";

// Keeps the order of the words: "LAUNCH CLOSE" becomes a list of these two texts.
Value listOf(std::string_view words) {
    auto list = Value::List();
    for (const auto word : Words(words)) list.Add(word);
    return list;
}

// The maker has signed this part: any change makes the signature invalid.
Value signedPart() {
    return Value::Object({
        {"created", "20140509"},
        {"appId", "com.lge.test"},
        {"vendorId", "com.lge"},
        {"localizedAppNames", Value::Object({{"", appName.Get()},
                                             {"ko-KR", koreanAppName.Get()},
                                             {"zxx-XX", pseudoAppName.Get()}})},
        {"localizedVendorNames", Value::Object({{"", "LG Electronics"}})},
        {"permissions", listOf(signedPermissions)},
        {"serial", serial.Get()},
    });
}

}  // namespace

Value Manifest() {
    // Only the signature travels here; the text it covers is the "signed" member below.
    const auto proof = Value::Object({{"signatureVersion", 1}, {"signature", signature.Get()}});
    return Value::Object({
        {"manifestVersion", 1},
        {"appVersion", "1.1"},
        {"signed", signedPart()},
        {"permissions", listOf(permissions)},
        {"signatures", Value::List({proof})},
    });
}

}  // namespace tarnwel::lgwebos
