/*
 * Talks to a board's web server: posts commands, reads the event stream and answers password
 * challenges. Client::ask sends a request and, on a 401, lets accept store the challenge, from
 * which request builds the Authorization header of this and later requests. Events passes the
 * stream to ReadEvents, which turns it into calls of the two handlers. Probe and Confirm listen
 * that way and end the stream themselves by shortening the limit of a Scope. The challenge and
 * needsDigest are shared between threads, so both are used only under the mutex.
 */
#include "internal/drivers/ratgdo/client.h"

#include <algorithm>

#include "base/base64.h"
#include "base/line_reader.h"
#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/random.h"
#include "platform/http/headers.h"
#include "platform/http/message.h"
#include "platform/json/record.h"
#include "platform/net/neighbors.h"

namespace tarnwel::ratgdo {

// The value stays a json::Value because its type varies: On uses it only if it is a truth value.
static void Describe(json::Fields& fields, EntityState& report) {
    fields("id", report.ID);
    fields("name_id", report.NameID);
    fields("state", report.State);
    fields("current_operation", report.CurrentOperation);
    fields("value", report.Value);
    fields("position", report.Position);
}

struct hello {
    std::string Title;
};

static void Describe(json::Fields& fields, hello& said) { fields("title", said.Title); }

namespace {

using namespace std::chrono_literals;

constexpr auto requestTimeout = 8s;
constexpr size_t maxAnswerSize = 4096;
// Bounds a single line as well as all data lines of one event together, so that an event without
// an end can't fill the memory.
constexpr size_t maxEventSize = 1 << 20;
constexpr auto probeTimeout = 8s;
// How long to wait for another report before the opening burst of states counts as complete.
constexpr auto afterLastEvent = 1500ms;

// A board has few sockets, and a command on a kept connection that had died would be sent twice.
http::ClientOptions webOptions(std::function<Result<void>()> maySend = {}) {
    return {.Limit = requestTimeout, .KeepIdle = 0s, .MaySend = std::move(maySend)};
}

// These two let Client::ask read the status and headers of a whole answer and of a streamed one
// alike.
const http::Response& headOf(const http::Response& answer) { return answer; }
const http::Response& headOf(const http::StreamedResponse& answer) { return answer.Head; }

// The scheme's case doesn't matter, but the blank after it does: a bare "Digest" without
// parameters isn't taken for one. A shorter or empty challenge simply compares unequal.
bool isDigest(std::string_view challenge) {
    constexpr std::string_view digest = "Digest ";
    return SameIgnoringCase(challenge.substr(0, digest.size()), digest);
}

// Adds what one report tells to `info`. An entity reports again whenever it changes, so a feature
// is entered only if it isn't there yet.
void learn(BoardInfo& info, const EntityState& report) {
    const auto what = report.Kind();
    if (what == kind::Light || what == kind::Lock || what == kind::Motion) {
        if (std::ranges::count(info.Features, what) == 0) info.Features.emplace_back(what);
        return;
    }
    const auto entity = ParseEntity(report.ID);
    if (entity.Domain != "text_sensor") return;
    const auto object = LowerCase(entity.Object);
    // The word may stand anywhere in the name, so "Device MAC" and "mac_address" both match. The
    // text is kept as the board wrote it; ToldMAC brings it into shape.
    if (object.find("mac") != object.npos) {
        info.MAC = report.State;
    } else if (object.find("firmware") != object.npos) {
        info.Firmware = OneLine(report.State);
    }
}

// Objects must stand here in lower case with underscores, since Entity::Kind brings names into
// that form before it compares them. Domains are compared as they are.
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

    // Only one blank after the colon is dropped, so "data:  x" keeps the second. A line without a
    // colon is a field with an empty value; std::min keeps substr from starting beyond the end,
    // which would throw. A line that begins with a colon has an empty field name and changes
    // nothing.
    void addField(std::string_view line) {
        const auto field = line.substr(0, line.find(':'));
        auto value = line.substr(std::min(line.size(), field.size() + 1));
        if (value.starts_with(' ')) value.remove_prefix(1);
        if (field == "event") name = Trim(value);
        if (field == "data") data.append(value).push_back('\n');
    }

    // `onHello` may be empty, but `onState` must be callable. A ping without readable data still
    // counts, with an empty title, while an unreadable state is dropped.
    void dispatch(const OnState& onState, const OnHello& onHello) const {
        if (name == "ping" && onHello) onHello(json::Decode<hello>(data).value_or(hello()).Title);
        if (name != "state") return;
        if (const auto report = json::Decode<EntityState>(data)) onState(*report);
    }
};

}  // namespace

std::string Authorization(const Login& login, std::string_view challenge, std::string_view method,
                          std::string_view path, std::string_view nonce) {
    if (!isDigest(challenge)) {
        return "Basic " + EncodeBase64(AsBytes(login.User + ":" + login.Password));
    }
    // Leaves only the parameters. The blank is there, since isDigest has matched it.
    challenge.remove_prefix(challenge.find(' '));
    const auto asked = [&](std::string_view name) { return http::Parameter(challenge, name, ','); };
    const auto realm = asked("realm");
    const auto theirs = asked("nonce");
    const auto opaque = asked("opaque");
    const auto algorithm = asked("algorithm");
    // Without a stated algorithm, Digest means MD5.
    const auto hash = [&](const std::string& text) {
        return SameIgnoringCase(algorithm, "SHA-256") ? Hex(crypto::Sha256(AsBytes(text)))
                                                      : Hex(crypto::Md5(AsBytes(text)));
    };
    const auto who = hash(Format("{}:{}:{}", login.User, realm, login.Password));
    const auto what = hash(Format("{}:{}", method, path));
    const bool hasQuality = !asked("qop").empty();  // absent in the oldest form

    // The server computes the same hashes from these fields, so `uri` must be the very path that
    // went into `what`.
    auto answer = Format(R"(Digest username="{}", realm="{}", nonce="{}", uri="{}")", login.User,
                         realm, theirs, path);
    if (!algorithm.empty()) answer += Format(", algorithm={}", algorithm);
    if (!opaque.empty()) answer += Format(R"(, opaque="{}")", opaque);
    if (!hasQuality) {
        return answer + Format(R"(, response="{}")", hash(Format("{}:{}:{}", who, theirs, what)));
    }
    // The count and "auth" are part of the hash, so they must match nc and qop in the header
    // below.
    const auto response = hash(Format("{}:{}:00000001:{}:auth:{}", who, theirs, nonce, what));
    return answer +
           Format(R"(, qop=auth, nc=00000001, cnonce="{}", response="{}")", nonce, response);
}

// The slash is looked for first, since a name such as "cover/Side-Door" may contain a hyphen
// itself. Without either separator the domain stays empty, so Kind finds no role.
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

// Both forms of an identity reach the same row: "Garage Door" becomes "garage_door", just as older
// firmware writes it.
std::string_view Entity::Kind() const {
    auto object = LowerCase(Object);
    std::ranges::replace(object, ' ', '_');
    std::ranges::replace(object, '-', '_');
    for (const auto& row : kinds) {
        if (row.domain == Domain && row.object == object) return row.kind;
    }
    return {};
}

// The ID decides if it tells a role, and the other form only helps out. Address prefers them the
// other way round.
std::string_view EntityState::Kind() const {
    const auto byID = ParseEntity(ID).Kind();
    return byID.empty() ? ParseEntity(NameID).Kind() : byID;
}

bool EntityState::On() const {
    return Value.Is() == json::Kind::Truth ? Value.Truth() : SameIgnoringCase(State, "ON");
}

// The operation counts only while the door moves: "OPEN" with "CLOSING" is Closing, but with
// "IDLE" the state decides. An unknown word gives nothing, so that callers don't take it for a
// position.
std::optional<DoorState> EntityState::Door() const {
    const auto operation = LowerCase(CurrentOperation);
    const auto word =
        operation == "closing" || operation == "opening" ? operation : LowerCase(State);
    if (word == "closing") return DoorState::Closing;
    if (word == "opening") return DoorState::Opening;
    if (word == "closed") return DoorState::Closed;
    if (word == "stopped") return DoorState::Stopped;
    if (word != "open") return std::nullopt;
    // A door that rests halfway also reports "open". At 0.4 it is Stopped; at 1, or without a
    // position, it is Open.
    return Position && *Position > 0 && *Position < 1 ? DoorState::Stopped : DoorState::Open;
}

Error ReadEvents(const Context& context, Stream& stream, const OnState& onState,
                 const OnHello& onHello) {
    LineReader lines(stream, maxEventSize);
    event coming;
    for (;;) {
        const auto line = lines.Next(context);
        if (!line) {
            return Is(line.error(), ErrEnd) ? Error("ratgdo: the event stream ended")
                                            : line.error();
        }
        // An empty line completes an event. `coming` is reset before the handlers run, so nothing
        // is carried into the next one. An event that the stream's end cuts off is never
        // dispatched.
        if (line->empty()) {
            std::exchange(coming, {}).dispatch(onState, onHello);
            continue;
        }
        coming.addField(*line);
        if (coming.data.size() > maxEventSize) return Error("ratgdo: event too long");
    }
}

std::string BoardInfo::ToldMAC() const {
    // An address from the sensor wins over the title, which holds only the last half.
    if (auto whole = net::MAC(MAC); !whole.empty()) return whole;
    // Takes the title's last word. "ratgdo32 a1b2c3" gives "000000a1b2c3", which has 17 characters
    // once written with separators; cutting at 17 / 2 + 1 = 9 leaves the last three octets. If the
    // word doesn't make a valid address, the board has told nothing.
    const auto padded = net::MAC("000000" + Title.substr(Title.find_last_of(" -") + 1));
    return padded.empty() ? "" : padded.substr(padded.size() / 2 + 1);
}

std::string IdentityOf(std::string told, std::string shown) {
    return told.empty() ? std::move(shown) : std::move(told);
}

// Cuts both to the shorter length, counted from the end: of "11:22:33:a1:b2:c3" and "a1:b2:c3",
// only the last eight characters are compared.
Result<void> CheckBoard(std::string_view saved, std::string_view found) {
    const auto size = std::min(saved.size(), found.size());
    return driver::CheckIdentity(saved.substr(saved.size() - size),
                                 found.substr(found.size() - size));
}

// Commands have a client of their own, so that `mayCommand` isn't asked when the event stream is
// opened. needsDigest reads the member, since the parameter has been moved from by then; `login`
// must therefore stay declared before it.
Client::Client(const driver::World& world, std::string host, ratgdo::Login login,
               std::function<Result<void>()> mayCommand)
    : host(std::move(host)),
      login(std::move(login)),
      needsDigest(this->login.Digest),
      web(world.NewClient(webOptions())),
      commands(world.NewClient(webOptions(std::move(mayCommand)))) {}

http::ClientRequest Client::request(std::string method, const std::string& path) const {
    http::ClientRequest made{.Method = std::move(method),
                             .Url = "http://" + driver::URLHost(host) + path,
                             .MaxBodySize = maxAnswerSize};
    // Held until the header is built, since another thread's accept may replace the challenge.
    // Before the first challenge, a request goes out without credentials.
    const MutexLock lock(mutex);
    if (!challenge.empty()) {
        const auto nonce = Hex(crypto::SystemRandom().Octets(8));
        made.Headers.Set("Authorization",
                         Authorization(login, challenge, made.Method, path, nonce));
    }
    return made;
}

template <class Send>
auto Client::ask(const std::string& method, const std::string& path, const Send& send) const
    -> decltype(send(http::ClientRequest())) {
    // This may already answer an earlier challenge. A 401 then brings a new one, for instance
    // because the server's nonce has expired.
    auto answer = send(request(method, path));
    // Without a password there is nothing to answer with, so the caller gets the 401 itself.
    if (!answer || headOf(*answer).Status != 401 || login.Password.empty()) return answer;
    const auto accepted = accept(headOf(*answer).Headers.Get("WWW-Authenticate"));
    if (!accepted) return accepted.error();
    // Whatever comes now is final, so a wrong password costs two requests and no endless loop.
    return send(request(method, path));
}

Result<void> Client::accept(std::string_view asked) const {
    const MutexLock lock(mutex);
    // Basic would reveal the password. Once Digest is known, from the saved login or from an
    // earlier challenge, any other scheme is refused before ask sends again.
    if (!isDigest(asked) && (needsDigest || isDigest(challenge))) return ErrInClear;
    // A 401 without the header counts as Basic. Stored as it is, the empty text would make request
    // leave the credentials out.
    challenge = asked.empty() ? "Basic" : asked;
    return {};
}

// Both must go, since accept refuses Basic as long as either speaks for Digest.
void Client::ForgetDigest() {
    const MutexLock lock(mutex);
    needsDigest = false;
    challenge.clear();
}

bool Client::AsksForDigest() const {
    const MutexLock lock(mutex);
    return isDigest(challenge);
}

Result<void> Client::Command(const Context& context, const Entity& entity,
                             std::string_view action) const {
    TRY(const auto answer,
        ask("POST", Format("{}/{}", entity.Path(), action),
            [&](const http::ClientRequest& command) { return commands->Do(context, command); }));
    if (answer.Status / 100 == 2) return {};
    return Errorf("ratgdo: {} {}: {}", OneLine(entity.ID), action, OneLine(answer.StatusText()));
}

Error Client::Events(const Context& context, const OnState& onState, const OnHello& onHello) const {
    const auto answer = ask("GET", "/events", [&](http::ClientRequest stream) {
        stream.Headers.Set("Accept", "text/event-stream");
        return web->Open(context, stream);
    });
    if (!answer) return answer.error();
    // Either no password is set, or the board has refused it in the second try as well.
    if (answer->Head.Status == 401) return ErrPassword;
    if (answer->Head.Status / 100 != 2) {
        return Error("ratgdo: /events: " + OneLine(answer->Head.StatusText()));
    }
    return ReadEvents(context, *answer->Body, onState, onHello);
}

// The connection has refreshed the network's hardware address for this host.
Result<std::string> Client::Confirm(const Context& context, const std::string& mac,
                                    const std::optional<std::string>& told) const {
    const auto saved = IdentityOf(told.value_or(""), mac);
    if (told && saved.empty()) return *told;  // nothing to compare
    const Scope limited(context, probeTimeout);
    Scope listening(limited);
    BoardInfo info;
    std::string found;
    bool heard = false;
    const auto isSaved = [&] {
        const auto shown = driver::NeighborMAC(host);
        // Kept outside the lambda, because the verdict at the end compares the last value.
        found = IdentityOf(info.ToldMAC(), shown);
        // Without `told` this is never true, so listening goes on until a sensor tells the address
        // or the board falls quiet. Otherwise, if "a1:b2:c3" was saved and the board now tells
        // nothing, the shown "11:22:33:a1:b2:c3" is found instead, and both being its ending makes
        // them the same board.
        if (!told || found == saved) return told.has_value();
        // A new title may tell more of the address that the network shows, or less. A sensor that
        // told all of it does so again.
        if (told == shown || !shown.ends_with(saved) || !shown.ends_with(found)) return false;
        // One of two network cards may still show an earlier board.
        return std::ranges::all_of(net::ARP(), [&](const net::Neighbor& one) {
            return one.IP.Text() != host || one.MAC == shown;
        });
    };
    const auto onState = [&](const EntityState& report) {
        heard = true;
        learn(info, report);
        // isSaved stands first so that it runs for every report and renews `found`. An address
        // from the sensor ends the wait even if it is another one, since no title could outweigh
        // it.
        listening.SetLimit(isSaved() || !info.MAC.empty() ? 0ms : afterLastEvent);
    };
    const auto onHello = [&](const std::string& title) {
        if (title.empty()) return;
        info.Title = title;
        if (!isSaved()) return;  // a sensor may still tell more
        // A title that doesn't match isn't counted as heard, so it takes a state report to declare
        // a stranger.
        heard = true;
        listening.SetLimit(0ms);
    };
    const auto why = Events(listening, onState, onHello);
    // Nothing was heard to judge by, so the reason why the stream ended is returned rather than a
    // verdict on the board.
    if (!heard) return why;
    // Earlier versions saved what the network showed, which may be a repeater's address.
    const bool isShown = !told && info.MAC.empty() && driver::NeighborMAC(host) == mac;
    if (!isShown) TRY(CheckBoard(saved, found));
    return info.ToldMAC();
}

Result<BoardInfo> Client::Probe(const Context& context) const {
    const Scope limited(context, probeTimeout);
    Scope listening(limited);
    BoardInfo info;
    bool door = false;
    const auto onState = [&](const EntityState& report) {
        door = door || report.Kind() == kind::Door;
        // Until the door reports, only the whole time limit applies. After that each report starts
        // the short wait anew: with the last one at 2.3 s, listening ends at 3.8 s.
        if (door) listening.SetLimit(afterLastEvent);
        learn(info, report);
    };
    const auto why = Events(listening, onState, [&](const std::string& title) {
        // Later pings have no title and mustn't erase the first one's.
        if (!title.empty()) info.Title = title;
    });
    // The reason matters only here, where it may be ErrPassword or ErrInClear. With a door, the
    // stream's end is expected.
    if (!door) return why;
    return info;
}

}  // namespace tarnwel::ratgdo
