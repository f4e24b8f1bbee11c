/*
 * Turns the camera and saves, lists and visits its stored positions by commands sent over the
 * connection. Turning, saving and visiting go through ptzSend, which repeats a request while the
 * camera refuses it; the list is asked for just once, and there a refusal means that the camera
 * can't turn. View numbers outside 1 to MaxViewID are rejected before sending and dropped when
 * reading.
 */
#include "internal/drivers/reolink/protocol/steering.h"

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"
#include "base/wait.h"
#include "internal/drivers/reolink/protocol/document.h"
#include "platform/json/record.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;

// 20 tries have 19 pauses between them: 19 × 300 ms = 5.7 s, plus the time of the replies.
constexpr int maxTries = 20;
constexpr auto retryDelay = 300ms;
// The time to stop a turn after the caller's context has ended. A stop of the program waits for it.
constexpr auto stopGrace = 1s;
constexpr int turnSpeed = 32;  // of 64
constexpr size_t maxNameSize = 31;

Error refused(std::string_view what, uint16_t code) {
    return {Format("reolink: {} {} (status {})", ErrRefused.Text, what, code), ErrRefused};
}

// Only status::Refused leads to another try. Other statuses fail at once, and so do errors of the
// connection or of the wait, which leave through TRY.
Result<void> ptzSend(const Context& context, Conn& conn, uint32_t command,
                     std::string_view document, std::string_view what) {
    for (int tries = 1;; tries++) {
        TRY(const auto reply, conn.ChannelCommand(context, command, document));
        if (reply.Status == status::Ok) return {};
        if (reply.Status != status::Refused || tries == maxTries)
            return refused(what, reply.Status);
        TRY(Sleep(context, retryDelay));
    }
}

std::string controlXML(std::string_view fields) {
    return body(record("PtzControl", field("channelId", 0).append(fields)));
}

std::string presetXML(std::string_view fields) {
    return body(
        record("PtzPreset", field("channelId", 0) + group("presetList", group("preset", fields))));
}

bool isViewID(int id) { return id >= 1 && id <= MaxViewID; }

}  // namespace

void Describe(json::Fields& fields, View& view) {
    fields("id", view.ID);
    fields("name", view.Name);
}

Result<void> Turn(const Context& context, Conn& conn, std::string_view direction, Duration time) {
    // "left" becomes "Left" in the document. The direction needs at least one character, because
    // substr(1) throws on an empty view.
    const auto word = UpperCase(direction.substr(0, 1)).append(direction.substr(1));
    const auto document = controlXML(field("command", word) + field("speed", turnSpeed));
    auto turned = ptzSend(context, conn, command::Steer, document, Format("to turn {}", direction));
    if (turned) turned = Sleep(context, time);

    // Always stops: even a failed request may have started the turn.
    Scope stopping(context.Detached());
    // While the caller's context lives, the stop may use all its tries; once that ends, only
    // stopGrace remains. The hook refers to stopping, so it's declared after it and destroyed
    // first.
    const EndHook hurry(context, [&] { stopping.SetLimit(stopGrace); });
    const auto stopped = ptzSend(stopping, conn, command::Steer,
                                 controlXML(field("command", "Stop")), "to stop turning");
    // The turn's own failure goes first; the stop's is returned only if the turn went well.
    return turned ? stopped : turned;
}

Result<std::vector<View>> Views(const Context& context, Conn& conn) {
    TRY(const auto reply, conn.ChannelCommand(context, command::Presets));
    if (reply.Status == status::Ok) return ParseViews(reply.Document);
    if (reply.Status != status::Refused && reply.Status != status::Unsupported) {
        return refused("the saved views", reply.Status);
    }
    return Error(Format("{} (saved views: status {})", ErrCantTurn.Text, reply.Status),
                 ErrCantTurn);
}

Result<std::vector<View>> ParseViews(std::string_view document) {
    const auto root = xml::Parse(document);
    if (!root) return Wrap("reolink: saved views", root.error());
    if (root->Find("PtzPreset") == nullptr) return Error("reolink: saved views: no PtzPreset");
    std::vector<View> views;
    for (const auto* preset : root->All("PtzPreset/presetList/preset")) {
        const int id = number(Trim(preset->TextOf("id"))).value_or(0);
        // Of several presets with the same number the first stays. An unreadable number counts as
        // 0 and is dropped, as 65 is.
        if (!isViewID(id) || std::ranges::count(views, id, &View::ID) != 0) continue;
        const std::string name(Trim(preset->TextOf("name")));
        views.push_back({.ID = id, .Name = name.empty() ? Format("View {}", id) : name});
    }
    return views;
}

Result<void> SaveView(const Context& context, Conn& conn, int id, std::string_view name) {
    // Checked after cleaning, since a name made only of markup or blanks ends up empty.
    const auto clean = ViewName(name);
    if (!isViewID(id) || clean.empty()) return Errorf("reolink: view {} {}", id, Quote(clean));
    return ptzSend(context, conn, command::Preset,
                   presetXML(field("id", id) + field("name", clean) + field("command", "setPos")),
                   "to save the view");
}

Result<void> GoToView(const Context& context, Conn& conn, int id) {
    if (!isViewID(id)) return Errorf("reolink: view {}", id);
    return ptzSend(context, conn, command::Preset,
                   presetXML(field("id", id) + field("command", "toPos")), "to go to the view");
}

// Goes through whole characters, so that one of several octets isn't split. Control characters,
// blanks, markup and replacement characters separate words: a run of them becomes one space, and
// at the start it becomes nothing.
std::string ViewName(std::string_view text) {
    constexpr std::string_view replacement = "\uFFFD";
    constexpr std::string_view markup = "\"&'<>";
    const auto sound = ToUtf8(text);
    std::string name;
    for (std::string_view rest = sound; !rest.empty();) {
        const auto character = FirstCharacters(rest, 1);
        rest.remove_prefix(character.size());
        // Without the cast, octets from 0x80 would be negative where char is signed, and "ü" would
        // count as a blank.
        const bool separates = static_cast<uint8_t>(character[0]) <= ' ' ||
                               character == replacement ||
                               markup.find(character) != std::string::npos;
        if (!separates) {
            name += character;
        } else if (!name.empty() && name.back() != ' ') {
            name += ' ';
        }
    }
    // Trims after the cut, which can leave a space at the end: 30 letters and " b" are cut to 31
    // octets, then trimmed to 30.
    return std::string(Trim(CutUtf8(name, maxNameSize)));
}

}  // namespace tarnwel::reolink::protocol
