// "reolink dump": prints a saved camera's own documents, as it sends them.

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/reolink/command.h"

namespace tarnwel::reolink {
namespace {

using protocol::Channel;

enum class when : uint8_t { Always, Named };

struct reading {
    uint32_t command;
    Channel channel;
    when dumped;
    std::string_view label;
};

// The only commands allowed here, so that a typing error can't change a camera.
constexpr reading readings[] = {
    {26, Channel::Video, when::Always, "picture (Image/Isp)"},
    {44, Channel::Video, when::Always, "on-screen text (Osd)"},
    {46, Channel::Video, when::Always, "motion (MdAlarm)"},
    {52, Channel::Video, when::Always, "privacy mask"},
    {54, Channel::Video, when::Always, "recording (RecordCfg)"},
    {81, Channel::Video, when::Always, "recording on (Record)"},
    {208, Channel::Video, when::Always, "lights (LED, infrared)"},
    {212, Channel::Video, when::Always, "motion sensor (PIR)"},
    {217, Channel::Video, when::Always, "email times"},
    {232, Channel::Video, when::Always, "siren on alarm (AudioAlarm)"},
    {253, Channel::Video, when::Always, "battery"},
    {264, Channel::Video, when::Always, "sound (AudioCfg)"},
    {289, Channel::Video, when::Always, "spotlight (WhiteLed)"},
    {296, Channel::Video, when::Always, "day and night"},
    {299, Channel::Video, when::Always, "AI detection (AiCfg)"},
    {594, Channel::Video, when::Always, "pre-recording"},
    {626, Channel::Video, when::Always, "battery mode"},
    {655, Channel::Video, when::Always, "longer recording for AI"},
    {102, Channel::Host, when::Always, "SD card (HddInfo)"},
    {104, Channel::Host, when::Always, "clock (General)"},
    {574, Channel::Video, when::Always, "privacy mode"},
    {56, Channel::Video, when::Named, "video (Enc)"},
    {146, Channel::Host, when::Named, "video choices (StreamInfoList)"},
    {151, Channel::Host, when::Named, "picture and video abilities (AbilityInfo)"},
    {190, Channel::Video, when::Named, "pan and tilt views (PtzPreset)"},
    {199, Channel::Host, when::Named, "support"},
    {433, Channel::Video, when::Named, "pan and tilt position"},
    {252, Channel::Host, when::Named, "battery list"},
    {628, Channel::Video, when::Named, "AI settings"},
    {763, Channel::Video, when::Named, "tamper alarm"},
};

Result<std::vector<reading>> readingsOf(std::string_view list) {
    std::vector<reading> chosen;
    if (list.empty()) {
        std::ranges::copy_if(readings, std::back_inserter(chosen),
                             [](const reading& one) { return one.dumped == when::Always; });
        return chosen;
    }
    for (const auto piece : Split(list, ',')) {
        const auto number = ParseNumber<uint32_t>(Trim(piece));
        if (!number) return Errorf("-cmd: {} isn't a number", Quote(piece));
        const auto* known = std::ranges::find(readings, *number, &reading::command);
        if (known == std::end(readings)) {
            return Errorf("-cmd: {} isn't one of the read-only commands here", *number);
        }
        chosen.push_back(*known);
    }
    return chosen;
}

// Fails only if it is useless to continue.
Result<void> dump(const driver::Call& call, protocol::Conn& conn, const reading& one) {
    const auto reply = one.command == protocol::command::Abilities
                           ? conn.Abilities(call.Ctx)
                           : conn.Read(call.Ctx, one.channel, one.command);
    if (reply) {
        call.Say(
            Format("== {} {}: {}\n{}", one.command, one.label, reply->Status, reply->Document));
        return {};
    }
    const auto& why = reply.error();
    call.Say(Format("== {} {}: {}", one.command, one.label, why));
    if (Is(why, ErrEnd) || Is(why, ErrCutShort) || Is(why, ErrClosed) || call.Ctx.Ended()) {
        return why;
    }
    return {};
}

}  // namespace

Result<void> runDump(const driver::Call& call, const Routes& routes) {
    cameraChoice choice(call);
    std::string list;
    auto options = choice.options();
    options.push_back(
        {"cmd", &list, "only these commands, comma-separated (any number; read-only ones only)"});
    TRY(parseOptions(call, options));
    if (choice.name.empty()) return Error("reolink dump -camera NAME");
    TRY(const auto chosen, readingsOf(list));
    TRY(const auto camera, choice.load(call));

    const auto dumpAll = [&](const Context&, protocol::Conn& conn) -> Result<void> {
        for (const auto& one : chosen) TRY(dump(call, conn, one));
        return {};
    };
    return WithCamera(call.Ctx, routes.To(camera), dumpAll);
}

}  // namespace tarnwel::reolink
