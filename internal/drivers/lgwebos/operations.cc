/*
 * Turns single requests to a TV into plain values: its power, its sound and the app in front.
 * These go through a Client, whose errors are passed on unless a function gives them a meaning of
 * its own. Wake is the exception: it needs no connection and sends packets to the network instead.
 */
#include "internal/drivers/lgwebos/operations.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::lgwebos {
namespace {

constexpr int wakePasses = 3;

// A missing member counts as 0 or as not muted, but one of the wrong kind is an error. So -1 gives
// 0 and 130 gives 100, while "loud" gives ErrNoSound.
Result<Sound> soundOf(const json::Value& volume, const json::Value& muted) {
    if ((!volume.IsNull() && !volume.Whole()) ||
        (!muted.IsNull() && muted.Is() != json::Kind::Truth)) {
        return ErrNoSound;
    }
    return Sound{std::clamp<int64_t>(volume.Whole().value_or(0), 0, 100), muted.Truth()};
}

}  // namespace

Result<bool> IsOn(const Context& context, Client& client) {
    const auto reply =
        client.Request(context, "ssap://com.webos.service.tvpower/power/getPowerState");
    if (!reply && Is(reply.error(), ErrRefused)) return true;  // a TV that refuses is on
    if (!reply) return reply.error();
    const auto& state = (*reply)["state"].Text();
    return state.empty() || state == "Active";
}

Result<Sound> ReadSound(const Context& context, Client& client) {
    TRY(const auto reply, client.Request(context, "ssap://audio/getVolume"));
    // Some replies nest the values in volumeStatus, where the mute member also has another name.
    // When it is there, the outer values are ignored.
    const auto& status = reply["volumeStatus"];
    const auto& told = status.IsNull() ? reply : status;
    if (told.Is() != json::Kind::Object) return ErrNoSound;
    return soundOf(told["volume"], told[status.IsNull() ? "muted" : "muteStatus"]);
}

Result<std::string> ForegroundApp(const Context& context, Client& client) {
    TRY(const auto reply,
        client.Request(context, "ssap://com.webos.applicationManager/getForegroundAppInfo"));
    return reply["appId"].Text();
}

Result<void> Wake(std::string_view host, std::string_view mac, const driver::Broadcaster& send) {
    const auto address = driver::HardwareAddress::Parse(mac);
    if (!address) return Error("lgwebos: bad MAC address " + Quote(mac));
    const auto packet = driver::MagicPacket(*address);
    // A host that isn't an IP address is no error: the targets are then chosen for an empty
    // address.
    const auto targets = driver::BroadcastsFor(net::Address::Parse(host).value_or(net::Address()));

    // The packets get no answer, so each target is sent one in every pass in case some are lost.
    // One that left is enough for success; if all fail, the last error is returned.
    Result<void> last;
    bool anyLeft = false;
    for (int pass = 0; pass < wakePasses; pass++) {
        for (const auto& target : targets) {
            last = send(packet, {target, driver::WakePort});
            anyLeft = anyLeft || last;
        }
    }
    return anyLeft ? Result<void>() : last;
}

}  // namespace tarnwel::lgwebos
