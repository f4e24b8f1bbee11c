/*
 * Turns a Server-Sent Events stream into reports on the entities of a garage door board.
 * ReadEvents gathers fields into one event until a blank line, then dispatches it. The JSON of a
 * "state" event is decoded into an EntityState, whose fields Describe names, and goes to the
 * caller's handler. The report's methods then make sense of the raw words: Kind looks the identity
 * up in a table, while On and Door weigh several fields against each other.
 */
#include "internal/drivers/ratgdo/events.h"

#include <algorithm>

#include "base/line_reader.h"
#include "base/text.h"
#include "platform/http/message.h"
#include "platform/json/record.h"

namespace tarnwel::ratgdo {

static void Describe(json::Fields& fields, EntityState& report) {
    fields("id", report.ID);
    fields("name_id", report.NameID);
    fields("state", report.State);
    fields("current_operation", report.CurrentOperation);
    fields("value", report.Value);
    fields("position", report.Position);
}

namespace {

// Limits the data gathered for one event as well as being the line reader's limit: many short data
// lines with no blank line between them would otherwise pile up without end.
constexpr size_t maxEventSize = 1 << 20;

// Objects stand here in lower case with underscores, because Entity::Kind brings an object to that
// form before it compares. A row written otherwise would never match. The domain is compared as it
// is.
constexpr struct {
    std::string_view domain;
    std::string_view object;
    std::string_view kind;
} kinds[] = {
    {"cover", "door", kind::Door},
    {"cover", "garage_door", kind::Door},
    {"light", "light", kind::Light},
    {"light", "garage_light", kind::Light},
    {"binary_sensor", "motion", kind::Motion},
    {"binary_sensor", "garage_motion", kind::Motion},
    {"binary_sensor", "obstruction", kind::Obstruction},
    {"binary_sensor", "garage_obstruction", kind::Obstruction},
    {"lock", "lock", kind::Lock},
    {"lock", "lock_remotes", kind::Lock},
    {"lock", "remote_lockout", kind::Lock},
    {"lock", "garage_lock_remotes", kind::Lock},
};

struct event {
    std::string name;
    std::string data;  // each line with its line end

    // "data: {}" gives the field "data" and the value "{}"; just one space after the colon is
    // dropped. In a line without a colon the whole line is the field, and std::min keeps the start
    // of the value within the line.
    void addField(std::string_view line) {
        const auto field = line.substr(0, line.find(':'));
        auto value = line.substr(std::min(line.size(), field.size() + 1));
        if (value.starts_with(' ')) value.remove_prefix(1);
        if (field == "event") name = Trim(value);
        if (field == "data") data.append(value).push_back('\n');
    }

    // An event without a name matches neither case, and data that isn't valid JSON is dropped
    // silently, so one bad event doesn't end the stream.
    void dispatch(const Handlers& handlers) const {
        if (name == "ping" && handlers.OnHello && json::Parse(data)) handlers.OnHello();
        if (name != "state" || !handlers.OnState) return;
        if (const auto report = json::Decode<EntityState>(data)) handlers.OnState(*report);
    }
};

}  // namespace

// The slash is tried first, so a hyphen in "cover/Garage-Door" stays in the object. Without either
// separator only ID is set, and Kind then finds nothing.
Entity ParseEntity(std::string_view identity) {
    auto at = identity.find('/');
    if (at == identity.npos) at = identity.find('-');
    if (at == identity.npos) return {.ID = std::string(identity)};
    return {std::string(identity), std::string(identity.substr(0, at)),
            std::string(identity.substr(at + 1))};
}

std::string Entity::Path() const {
    return Format("/{}/{}", http::EscapePath(Domain), http::EscapePath(Object));
}

// "Garage Door" and "garage-door" both become "garage_door". The result points at the table's
// constants, not at the local copy, so it may outlive the entity.
std::string_view Entity::Kind() const {
    auto object = LowerCase(Object);
    std::ranges::replace(object, ' ', '_');
    std::ranges::replace(object, '-', '_');
    for (const auto& row : kinds) {
        if (row.domain == Domain && row.object == object) return row.kind;
    }
    return {};
}

// Tries ID before NameID, the reverse of Address, which prefers NameID.
std::string_view EntityState::Kind() const {
    const auto byID = ParseEntity(ID).Kind();
    return byID.empty() ? ParseEntity(NameID).Kind() : byID;
}

bool EntityState::On() const {
    // A JSON boolean in Value decides alone, even against State.
    return Value.Is() == json::Kind::Truth ? Value.Truth() : SameIgnoringCase(State, "ON");
}

// Movement outranks the state: "OPEN" with the operation "OPENING" gives Opening. Any other
// operation leaves the decision to State, and an unknown word there gives no answer.
std::optional<DoorState> EntityState::Door() const {
    const auto operation = LowerCase(CurrentOperation);
    const auto word =
        operation == "closing" || operation == "opening" ? operation : LowerCase(State);
    if (word == "closing") return DoorState::Closing;
    if (word == "opening") return DoorState::Opening;
    if (word == "closed") return DoorState::Closed;
    if (word == "stopped") return DoorState::Stopped;
    if (word != "open") return std::nullopt;
    // A door that rests partway, say at 0.4, counts as stopped. At 0 or 1, or without a position,
    // the word "open" is believed.
    return Position && *Position > 0 && *Position < 1 ? DoorState::Stopped : DoorState::Open;
}

Error ReadEvents(const Context& context, Stream& stream, const Handlers& handlers) {
    LineReader lines(stream, maxEventSize);
    event coming;
    for (;;) {
        const auto line = lines.Next(context);
        if (!line) {
            return Is(line.error(), ErrEnd) ? Error("ratgdo: the event stream ended")
                                            : line.error();
        }
        if (line->empty()) {
            // Leaves a fresh event behind, so neither name nor data carries over to the next one.
            // Repeated blank lines dispatch an empty event, which does nothing.
            std::exchange(coming, {}).dispatch(handlers);
            continue;
        }
        coming.addField(*line);
        if (coming.data.size() > maxEventSize) return Error("ratgdo: event too long");
    }
}

}  // namespace tarnwel::ratgdo
