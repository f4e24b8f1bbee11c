/*
 * Turns SDP text into a Description and back. Parse goes line by line: an "m=" line begins a
 * section, and an "a=" line goes to the latest section, or to a common one while there is none,
 * mostly through a table from names to reader functions. At the end, sections take the transport
 * values they lack from the common one. Text writes the session's lines and then each section. The
 * two aren't mirror images: Repairs are read but not written, while Sources, SessionID and Version
 * are written but not read.
 */
#include "media/sdp/description.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "base/text.h"

namespace tarnwel::sdp {
namespace {

// Too long a text, too many sections or an overlong media line fail the parse. Overlong
// attributes, and feedback or fingerprints beyond their limits, are skipped instead.
constexpr size_t maxSize = 256 << 10;
constexpr size_t maxLineSize = 4096;
constexpr size_t maxSections = 64;
constexpr size_t maxFeedback = 16;
constexpr size_t maxFeedbackSize = 64;
constexpr size_t maxFingerprints = 8;
constexpr uint8_t maxPayloadType = 127;

using halves = std::pair<std::string_view, std::string_view>;

// Splits at the first `at` only, so the colons of a fingerprint stay in its value. Without one,
// the second half is empty. Only the second half is trimmed.
halves cut(std::string_view text, char at) {
    const auto place = text.find(at);
    if (place == std::string_view::npos) return {text, {}};
    return {text.substr(0, place), Trim(text.substr(place + 1))};
}

// Calls `change(codec, rest)` for each codec of a value such as "96 rest" or "* rest".
template <class Change>
void forCodecs(Section& section, std::string_view value, Change change) {
    const auto [type, rest] = cut(value, ' ');
    // Empty when the type isn't a number, and then it equals no codec's type; "*" is matched
    // separately.
    const auto payloadType = ParseNumber<uint8_t>(type);
    for (auto& codec : section.Codecs) {
        if (type == "*" || payloadType == codec.PayloadType) change(codec, rest);
    }
}

void readEncoding(Codec& codec, std::string_view text) {
    // "opus/48000/2" gives 2 channels. "H264/90000" gives 0, which writeCodec leaves out again.
    const auto [name, rest] = cut(text, '/');
    const auto [rate, channels] = cut(rest, '/');
    codec.Name = name;
    codec.ClockRate = ParseNumber<uint32_t>(rate).value_or(0);
    codec.Channels = ParseNumber<uint8_t>(channels).value_or(0);
}

void readFeedback(Codec& codec, std::string_view text) {
    if (codec.Feedback.size() < maxFeedback && text.size() <= maxFeedbackSize) {
        codec.Feedback.emplace_back(text);
    }
}

void readParameters(Section& section, std::string_view value) {
    // Without this, forCodecs would give the same parameters to all codecs of the section.
    if (value.starts_with('*')) return;
    forCodecs(section, value, [](Codec& codec, std::string_view text) { codec.Parameters = text; });
}

void readExtension(Section& section, std::string_view value) {
    const auto [head, rest] = cut(value, ' ');
    // "3/recvonly urn:x more" is kept as 3 under "urn:x"; the direction and what follows the URI
    // are dropped. If a URI is repeated, the later id wins.
    if (const auto id = ParseNumber<uint8_t>(cut(head, '/').first)) {
        section.Extensions[std::string(cut(rest, ' ').first)] = *id;
    }
}

void readSourceGroup(Section& section, std::string_view value) {
    const auto words = Words(value);
    if (words.size() != 3 || words[0] != "FID") return;
    const auto media = ParseNumber<uint32_t>(words[1]);
    const auto repair = ParseNumber<uint32_t>(words[2]);
    // "FID 11 22" stores Repairs[22] = 11, so a repair stream leads to the media it repairs.
    if (media && repair) section.Repairs[*repair] = *media;
}

void readFingerprint(Section& section, std::string_view value) {
    auto& list = section.Transport.Fingerprints;
    if (list.size() < maxFingerprints) list.emplace_back(value);
}

// The values are template arguments because the table below holds plain function pointers, which
// can't carry captures.
template <bool Sends, bool Receives>
void setDirection(Section& section, std::string_view /*value*/) {
    section.Sends = Sends;
    section.Receives = Receives;
}

template <std::string Transport::*Field>
void setTransport(Section& section, std::string_view value) {
    section.Transport.*Field = value;
}

struct attribute {
    std::string_view name;
    void (*read)(Section& section, std::string_view value);
};

// beginSection takes port 0 for a rejection. "bundle-only" revokes that: such a section has port 0
// because it shares the transport of its bundle.
constexpr attribute attributes[] = {
    {"mid", [](Section& s, std::string_view v) { s.Mid = v; }},
    {"bundle-only", [](Section& s, std::string_view) { s.Rejected = false; }},
    {"sendrecv", setDirection<true, true>},
    {"sendonly", setDirection<true, false>},
    {"recvonly", setDirection<false, true>},
    {"inactive", setDirection<false, false>},
    {"rtpmap",
     [](Section& s, std::string_view v) {
         if (!v.starts_with('*')) forCodecs(s, v, readEncoding);
     }},
    {"rtcp-fb", [](Section& s, std::string_view v) { forCodecs(s, v, readFeedback); }},
    {"fmtp", readParameters},
    {"extmap", readExtension},
    {"ssrc-group", readSourceGroup},
    {"ice-ufrag", setTransport<&Transport::Fragment>},
    {"ice-pwd", setTransport<&Transport::Password>},
    {"setup", setTransport<&Transport::Setup>},
    {"fingerprint", readFingerprint},
    {"candidate",
     [](Section& s, std::string_view v) {
         // readAttribute has cut off the name; it is put back because writeTransport writes the
         // stored text right after "a=".
         s.Transport.Candidates.push_back(Format("candidate:{}", v));
     }},
    {"end-of-candidates", [](Section& s, std::string_view) { s.Transport.EndOfCandidates = true; }},
};

// "video 9 UDP/TLS/RTP/SAVPF 96 97"
Result<Section> beginSection(std::string_view line, const Section& common) {
    const auto [kind, afterKind] = cut(line, ' ');
    const auto [port, afterPort] = cut(afterKind, ' ');
    const auto [protocol, formats] = cut(afterPort, ' ');
    if (kind.empty() || protocol.empty())
        return Detailed(ErrMalformed, "a media line is cut short");
    // The session's directions are only a start, which the section's own attribute replaces.
    // `common` is complete by now, since lines after the first "m=" no longer go to it.
    Section section{.Kind = std::string(kind),
                    .Protocol = std::string(protocol),
                    .Formats = std::string(formats),
                    .Rejected = port == "0",
                    .Sends = common.Sends,
                    .Receives = common.Receives};
    // A format such as "webrtc-datachannel" isn't a payload type. It stays as text, which
    // writeSection uses when there are no codecs.
    if (protocol.find("RTP/") == std::string_view::npos) return section;
    for (const auto format : Words(formats)) {
        const auto type = ParseNumber<uint8_t>(format);
        // "96 96 200" gives a single codec: the second 96 is a repetition, and 200 is above 127.
        if (!type || *type > maxPayloadType ||
            std::ranges::count(section.Codecs, *type, &Codec::PayloadType) > 0) {
            continue;
        }
        // Payload type 0 has a fixed meaning, and may come without an "rtpmap" (RFC 3551).
        section.Codecs.push_back(*type == 0 ? Codec{0, "PCMU", 8000} : Codec{*type});
    }
    return section;
}

// Fingerprints are inherited as a whole or not at all, so a section's own are never mixed with the
// session's. Candidates aren't inherited.
void inherit(Transport& own, const Transport& common) {
    for (const auto field : {&Transport::Fragment, &Transport::Password, &Transport::Setup}) {
        if ((own.*field).empty()) own.*field = common.*field;
    }
    if (own.Fingerprints.empty()) own.Fingerprints = common.Fingerprints;
}

void readAttribute(Description& description, Section& section, std::string_view line) {
    const auto [name, value] = cut(line, ':');
    if (name == "ice-lite") {
        description.Lite = true;
    } else if (name == "group" && value.starts_with("BUNDLE ") && description.Bundle.empty()) {
        // Later groups are ignored once this list has entries. The cut removes the keyword:
        // "BUNDLE 0 1" gives 0 and 1.
        for (const auto mid : Words(cut(value, ' ').second)) description.Bundle.emplace_back(mid);
    } else if (const auto* known = std::ranges::find(attributes, name, &attribute::name);
               known != std::end(attributes)) {
        known->read(section, value);
    }
}

constexpr int discardPort = 9;  // a placeholder: the candidates have the real ports
constexpr int sctpPort = 5000;

// SDP lines end in CRLF. Values are written as they are, so they must not contain line breaks.
template <class... T>
void line(std::string& to, FormatPattern<sizeof...(T)> pattern, const T&... values) {
    to += Format(pattern, values...);
    to += "\r\n";
}

void writeTransport(std::string& to, const Transport& transport) {
    line(to, "a=ice-ufrag:{}", transport.Fragment);
    line(to, "a=ice-pwd:{}", transport.Password);
    line(to, "a=ice-options:trickle");
    for (const auto& one : transport.Fingerprints) line(to, "a=fingerprint:{}", one);
    line(to, "a=setup:{}", transport.Setup);
    for (const auto& one : transport.Candidates) line(to, "a={}", one);
    if (transport.EndOfCandidates) line(to, "a=end-of-candidates");
}

void writeCodec(std::string& to, const Codec& codec) {
    line(to, "a=rtpmap:{} {}/{}{}", codec.PayloadType, codec.Name, codec.ClockRate,
         codec.Channels == 0 ? "" : Format("/{}", codec.Channels));
    if (!codec.Parameters.empty()) line(to, "a=fmtp:{} {}", codec.PayloadType, codec.Parameters);
    for (const auto& kind : codec.Feedback) line(to, "a=rtcp-fb:{} {}", codec.PayloadType, kind);
}

void writeMedia(std::string& to, const Section& section) {
    // Indexed by Sends, then Receives: a section that only sends takes directions[1][0],
    // "sendonly".
    constexpr const char* directions[2][2] = {{"inactive", "recvonly"}, {"sendonly", "sendrecv"}};
    line(to, "a={}", directions[section.Sends ? 1 : 0][section.Receives ? 1 : 0]);
    line(to, "a=rtcp-mux");
    for (const auto& [uri, id] : section.Extensions) line(to, "a=extmap:{} {}", id, uri);
    for (const auto& codec : section.Codecs) writeCodec(to, codec);
    for (const auto& source : section.Sources) {
        line(to, "a=msid:{} {}", source.StreamID, source.TrackID);
        line(to, "a=ssrc:{} cname:{}", source.SSRC, source.CNAME);
        line(to, "a=ssrc:{} msid:{} {}", source.SSRC, source.StreamID, source.TrackID);
    }
}

void writeSection(std::string& to, const Section& section) {
    std::string formats = section.Codecs.empty() ? " " + section.Formats : "";
    for (const auto& codec : section.Codecs) formats += Format(" {}", codec.PayloadType);
    line(to, "m={} {} {}{}", section.Kind, section.Rejected ? 0 : discardPort, section.Protocol,
         formats);
    line(to, "c=IN IP4 0.0.0.0");
    if (!section.Mid.empty()) line(to, "a=mid:{}", section.Mid);
    // A rejected section is still written, with port 0, because the sections of an answer must
    // match those of the offer in number and order.
    if (section.Rejected) return;
    writeTransport(to, section.Transport);
    if (section.Kind == "application") {
        line(to, "a=sctp-port:{}", sctpPort);
    } else {
        writeMedia(to, section);
    }
}

}  // namespace

std::string_view Codec::Parameter(std::string_view name, std::string_view otherwise) const {
    // `otherwise` is only for a name that is absent: with "a=1; b", "A" gives "1" and "b" gives an
    // empty value. The first of several equal names wins.
    for (const auto item : Split(Parameters, ';')) {
        const auto [key, value] = cut(Trim(item), '=');
        if (SameIgnoringCase(key, name)) return value;
    }
    return otherwise;
}

bool Codec::HasFeedback(std::string_view kind) const {
    // Compares the whole text, including case: "nack" doesn't match an entry "nack pli".
    return std::ranges::find(Feedback, kind) != Feedback.end();
}

Result<Description> Parse(std::string_view text) {
    if (text.size() > maxSize) return Detailed(ErrMalformed, "too long");
    if (!Trim(text).starts_with("v=0")) return Detailed(ErrMalformed, "no version");
    Description description;
    auto& sections = description.Sections;
    Section common;
    for (const auto raw : Split(text, '\n')) {
        const auto line = Trim(raw);
        // An unreadable attribute can be skipped, but not a media line: the attributes after it
        // would end up in the section before.
        const bool readable = line.size() <= maxLineSize && !HasControl(line);
        if (line.starts_with("m=")) {
            if (!readable) return Detailed(ErrMalformed, "a media line can't be read");
            if (sections.size() == maxSections) return Detailed(ErrMalformed, "too many sections");
            TRY(sections.emplace_back(), beginSection(line.substr(2), common));
        } else if (line.starts_with("a=") && readable) {
            readAttribute(description, sections.empty() ? common : sections.back(), line.substr(2));
        }
    }
    // Has to wait until all lines are read. readFingerprint appends, so a list filled in earlier
    // would end up holding the session's fingerprints beside the section's own.
    for (auto& section : sections) inherit(section.Transport, common.Transport);
    return description;
}

std::string Text(const Description& description) {
    std::string text;
    line(text, "v=0");
    line(text, "o=- {} {} IN IP4 0.0.0.0", description.SessionID, description.Version);
    line(text, "s=-");
    line(text, "t=0 0");
    if (description.Lite) line(text, "a=ice-lite");
    std::string mids;
    for (const auto& mid : description.Bundle) mids += " " + mid;
    if (!mids.empty()) line(text, "a=group:BUNDLE{}", mids);
    for (const auto& section : description.Sections) writeSection(text, section);
    return text;
}

}  // namespace tarnwel::sdp
