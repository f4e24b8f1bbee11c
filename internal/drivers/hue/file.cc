/*
 * Describes the file hue.json as a form and checks a file's content against that same form, so a
 * field added to the form is accepted by the check as well. check parses the text and hands it to
 * checkObject, which passes each member to checkMember. From there the path leads to checkValue
 * for a plain field, to checkRows for a list, or back to checkObject for a nested object. The
 * first error ends the check, and each level on the way out adds where it was.
 */
#include "internal/drivers/hue/file.h"

#include <algorithm>

#include "base/text.h"
#include "base/time_text.h"
#include "platform/json/value.h"

namespace tarnwel::hue {
namespace {

using cards::Field;
using cards::Kind;

cards::List lights() {
    return {
        .Key = "lights",
        .Title = "Lights",
        .Item = "light",
        .Help =
            "A bulb (light ID) or a room or zone (zone ID), whose lamps are read at each fade's "
            "start.",
        .Fields =
            {
                {"name", "Name", "What fades call it."},
                {"label", "Label"},
                {"light_id", "Light ID"},
                {"zone_id", "Zone ID"},
                {"pace", "Pace between lamps", "Empty for 120ms.", Kind::Duration},
                {"expose", "Show in Home as a light",
                 "A bulb only: on, brightness, its colour and Adaptive Lighting, keyed on the "
                 "light ID.",
                 Kind::Bool},
            },
    };
}

cards::List fades() {
    return {
        .Key = "fades",
        .Title = "Fades",
        .Item = "fade",
        .Help = "Each is a switch in Home; turning it on runs the fade from its start.",
        .Fields =
            {
                {"name", "Name",
                 "The switch's name in Home and its key: renaming a paired one makes a new "
                 "switch."},
                {"light", "Light", "A light's name above; empty when there's one light."},
                {"fade", "Fade for", "Such as 45m.", Kind::Duration},
                {"lead_in", "Lead-in", "The colour walk before the fade.", Kind::Duration},
                {"hold", "Hold at the end", "", Kind::Duration},
                {"step", "Step", "Empty for 1m.", Kind::Duration},
                {"start_brightness", "Start brightness %", "Empty for 100.", Kind::Number},
                {"end_brightness", "End brightness %", "", Kind::Number},
                {"min_brightness", "Lowest brightness %", "Empty for 1.", Kind::Number},
                {"start_kelvin", "Start colour temperature K", "", Kind::Number},
                {"end_kelvin", "End colour temperature K", "", Kind::Number},
                {"off_at_end", "Turn off at the end", "", Kind::Bool},
                {.Key = "stop_if_off",
                 .Label = "Stop if a lamp is switched off by hand",
                 .Kind = Kind::Bool,
                 .On = true},
            },
    };
}

// A dot in a key stands for nesting: hue.bridge_ip is the member bridge_ip of the object hue. The
// lists lie beside that object, at the top of the file.
cards::Form form() {
    return {
        .Fields =
            {
                {"hue.bridge_ip", "Hue bridge address"},
                {"hue.bridge_id", "Hue bridge ID", "16 hex digits; checked before every fade."},
                {"hue.app_key", "Application key", "", Kind::Secret},
                {"hue.timeout", "Request timeout", "Empty for 10s.", Kind::Duration},
            },
        .Lists = {lights(), fades()},
    };
}

// An error names the member but never its value, which may be the key.
Result<void> expect(bool holds, const std::string& key, std::string_view what) {
    if (holds) return {};
    return Errorf("{} must be {}", Quote(key), what);
}

// Looks only at the kind of a value, not at its range. Durations are texts such as "45m". The
// default covers plain texts and secrets alike.
Result<void> checkValue(const Field& field, const json::Value& value) {
    switch (field.Kind) {
        case Kind::Bool: return expect(value.Is() == json::Kind::Truth, field.Key, "true or false");
        case Kind::Number: return expect(value.Real().has_value(), field.Key, "a number");
        case Kind::Duration:
            return expect(ParseDuration(value.Text()).has_value(), field.Key,
                          "a duration such as \"30m\"");
        default: return expect(value.Is() == json::Kind::Text, field.Key, "a string");
    }
}

// Declared ahead because the checks call each other in a circle: checkObject, checkMember,
// checkRows and checkObject again.
Result<void> checkObject(const cards::Form& form, const json::Value& object,
                         const std::string& prefix);

Result<void> checkRows(const cards::List& list, const json::Value& rows) {
    TRY(expect(rows.Is() == json::Kind::List, list.Key, "a list"));
    // A row is checked like a small form of its own. It has no lists, so a list inside a row is an
    // unknown field and the recursion ends there.
    const cards::Form row{.Fields = list.Fields};
    for (size_t i = 0; i < rows.Items().size(); i++) {
        // The keys of a row start afresh, hence the empty prefix.
        const auto checked = checkObject(row, rows[i], "");
        // Rows are counted from 1 for the reader, so an error in the second fade begins with "fade
        // 2".
        if (!checked) return Wrap(Format("{} {}", list.Item, i + 1), checked.error());
    }
    return {};
}

// Here key is the full dotted name, with the prefix already added. It is tried as a field, then as
// a list, then as the start of longer keys. Null is accepted for each of them and counts as not
// set, but an unknown name fails even when its value is null.
Result<void> checkMember(const cards::Form& form, const std::string& key,
                         const json::Value& value) {
    if (const auto field = std::ranges::find(form.Fields, key, &Field::Key);
        field != form.Fields.end()) {
        return value.IsNull() ? Result<void>() : checkValue(*field, value);
    }
    if (const auto list = std::ranges::find(form.Lists, key, &cards::List::Key);
        list != form.Lists.end()) {
        return value.IsNull() ? Result<void>() : checkRows(*list, value);
    }
    // For the member hue the prefix is "hue.", which hue.bridge_ip starts with, so its value is
    // checked as an object and its member bridge_ip is looked up as hue.bridge_ip. The dot keeps a
    // mere part of a name, such as hu, from matching.
    const auto prefix = key + '.';
    if (std::ranges::any_of(form.Fields,
                            [&](const Field& f) { return f.Key.starts_with(prefix); })) {
        return value.IsNull() ? Result<void>() : checkObject(form, value, prefix);
    }
    return Error("unknown field " + Quote(key));
}

// Used for the whole file, for nested objects and for the rows of a list. Only members that are
// there are checked; a missing one is no error.
Result<void> checkObject(const cards::Form& form, const json::Value& object,
                         const std::string& prefix) {
    if (object.Is() != json::Kind::Object) return Error("an object is expected");
    for (const auto& [name, value] : object.Members()) {
        // A dot in a key means nesting, so no member has one in its own name.
        if (name.find('.') != std::string::npos) return Error("unknown field " + Quote(name));
        TRY(checkMember(form, prefix + name, value));
    }
    return {};
}

Result<void> check(std::string_view content) {
    const auto object = json::Parse(content);
    // The temporary form lives until the whole expression is done, so the references passed down
    // stay valid. A parse error takes the same way out as a failed check and also gets the file's
    // name in front.
    const auto checked = object ? checkObject(form(), *object, "") : object.error();
    if (!checked) return Wrap("hue.json", checked.error());
    return {};
}

}  // namespace

// The secret is listed under the member's own name, app_key, while the form calls the same member
// hue.app_key.
cards::ConfigFile File() {
    return {
        .Name = "hue.json",
        .Title = "Hue fades and lights",
        .About =
            "A switch in Home for each fade; turning it on runs the fade from its start. Bulbs "
            "marked to show in Home become lights with colour and Adaptive Lighting. It holds the "
            "Hue bridge's application key.",
        .Warning = "This version drives no Hue lights. The file is kept, and has no effect.",
        .Secrets = {"app_key"},
        .Check = check,
        .Form = form(),
        .OnlyIfPresent = true,
    };
}

}  // namespace tarnwel::hue
