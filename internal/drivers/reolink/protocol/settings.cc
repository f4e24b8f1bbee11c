/*
 * Reads the camera's documents one after another, and changes settings by patching new values into
 * the text that the camera itself sent. A run of `update` reads everything, sends each changed
 * document back once, and then reads everything again to see which values were kept. A problem
 * with one value is noted and the run goes on, but a failed exchange ends it. The problems found
 * until then are still returned.
 */
#include "internal/drivers/reolink/protocol/settings.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"
#include "internal/drivers/reolink/protocol/setting_table.h"

namespace tarnwel::reolink::protocol {
namespace {

// A camera refuses or ignores a request for a document that it doesn't have. So this only fails if
// the camera ignores all requests.
Result<documents> readDocs(const Context& context, Conn& conn) {
    documents docs;
    Result<void> silence;
    bool answered = false;
    for (const auto& doc : allDocs) {
        auto reply = conn.Ask(context, doc.channel, doc.get);
        if (reply) {
            answered = true;
            // Any other status means that the camera lacks the document. It still counts as an
            // answer.
            if (reply->Status == status::Ok) docs[doc] = std::move(reply->Document);
            continue;
        }
        const bool ignored = Is(reply.error(), ErrTimeout) || Is(reply.error(), ErrNoAnswer);
        // A timeout of one request is skipped, but if the whole context has ended, asking for the
        // rest would be pointless.
        if (!ignored || context.Ended()) return reply.error();
        silence = reply.error();
    }
    // Each request was ignored, so `silence` holds the error of the last one.
    if (!answered) return silence.error();
    return docs;
}

bool valid(const Setting& setting, const std::string& value) {
    if (setting.Kind == cards::Control::Choice) {
        return std::ranges::count(setting.Choices, value, &Choice::Value) != 0;
    }
    if (setting.Kind == cards::Control::Number) {
        const auto wanted = number(value);
        return wanted && *wanted >= setting.Min && *wanted <= setting.Max;
    }
    return value == "0" || value == "1";
}

// Writes the value like the camera: "+05" becomes "5".
std::string normalized(const Setting& setting, const std::string& value) {
    // Text that isn't a number stays as it is, so that the problem can quote it.
    const auto wanted = setting.Kind == cards::Control::Number ? wideNumber(value) : std::nullopt;
    return wanted ? std::to_string(*wanted) : value;
}

// One run of SetSettings.
struct update {
    Result<std::vector<Setting>> run();
    Result<void> write(const settingDoc& doc, std::string text,
                       const std::vector<Setting>& current);
    bool patch(std::string& text, const settingDef& row, const Setting& setting);

    const Context& context;
    Conn& conn;
    const cards::CameraValues& changes;
    const zone::Zone& zone;

    std::map<std::string, std::string> expected;  // the written values, by key
    std::vector<std::string> problems;
};

Result<std::vector<Setting>> update::run() {
    TRY(auto docs, readDocs(context, conn));
    auto current = settingsFrom(docs);
    if (changes.empty()) return current;
    // Moving the texts out is fine because `current` was made before. A missing document gives an
    // empty text, but has no settings in `current` to patch.
    for (const auto& doc : allDocs) TRY(write(doc, std::move(docs[doc]), current));

    TRY(auto settings, Settings(context, conn));
    for (const auto& setting : settings) {
        const auto wanted = expected.find(setting.Key);
        if (wanted != expected.end() && wanted->second != setting.Value) {
            problems.push_back(setting.Label + ": the camera kept its old value");
        }
    }
    return settings;
}

// Sends all changes to one document together.
Result<void> update::write(const settingDoc& doc, std::string text,
                           const std::vector<Setting>& current) {
    bool changed = false;
    for (const auto& row : settingTable()) {
        if (row.doc != doc || !changes.contains(row.setting.Key)) continue;
        const auto setting = std::ranges::find(current, row.setting.Key, &Setting::Key);
        // Uses |= because || would skip the remaining changes after the first one.
        if (setting != current.end()) changed |= patch(text, row, *setting);
    }
    if (!changed) return {};
    TRY(const auto reply, conn.Ask(context, doc.channel, doc.set, text));
    // The values stay in `expected`, so the second reading also names each setting that kept its
    // old value.
    if (reply.Status != status::Ok) {
        problems.push_back(
            Format("the camera refused a change (command {} said {})", doc.set, reply.Status));
    }
    return {};
}

// Returns whether it changed the document's text.
bool update::patch(std::string& text, const settingDef& row, const Setting& setting) {
    const auto value = normalized(setting, changes.at(setting.Key));
    const bool action = setting.Kind == cards::Control::Action;
    // "0128" for a stored 128 needs no write, and an action runs only for "1".
    if (value == setting.Value || (action && value != "1")) return false;
    if (!valid(setting, value)) {
        problems.push_back(Format("{}: {} isn't one of its values", setting.Label, Quote(value)));
        return false;
    }
    // The time is taken here, after the slow reading, so that the clock is set to the time of
    // writing.
    auto patched = row.value.write(text, value, {context.Time().Now().Wall, zone});
    if (!patched) {
        problems.push_back(Format("{}: {}", setting.Label, patched.error()));
        return false;
    }
    text = *std::move(patched);
    // An action still reads as "0" afterwards, which would look like a refusal.
    if (!action) expected[setting.Key] = value;
    return true;
}

}  // namespace

Result<std::vector<Setting>> Settings(const Context& context, Conn& conn) {
    TRY(const auto docs, readDocs(context, conn));
    return settingsFrom(docs);
}

cards::CameraAnswer SetSettings(const Context& context, Conn& conn,
                                const cards::CameraValues& changes, const zone::Zone& zone) {
    // Holds references to the arguments, so it must not outlive this call.
    update once{context, conn, changes, zone};
    auto settings = once.run();
    if (!settings) return {.Problems = std::move(once.problems), .Failure = settings.error()};
    return {.Settings = *std::move(settings), .Problems = std::move(once.problems)};
}

}  // namespace tarnwel::reolink::protocol
