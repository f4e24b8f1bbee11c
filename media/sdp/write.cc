/*
 * Turns a Description into SDP text, the opposite of Parse. Text writes the lines for the whole
 * session first, because a line after an "m=" line belongs to that section, then adds the sections
 * in their order. The helpers append to one string through line, which ends each line with CRLF.
 * Values go out as they are, without escaping, so they must have no control characters.
 */
#include "base/text.h"
#include "media/sdp/description.h"

namespace tarnwel::sdp {
namespace {

constexpr int discardPort = 9;  // a placeholder: the candidates have the real ports
constexpr int sctpPort = 5000;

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
    // A candidate already starts with "candidate:", so only "a=" is put before it.
    for (const auto& one : transport.Candidates) line(to, "a={}", one);
    if (transport.EndOfCandidates) line(to, "a=end-of-candidates");
}

void writeCodec(std::string& to, const Codec& codec) {
    // Zero channels leave out the last part: "H264/90000", but "opus/48000/2".
    line(to, "a=rtpmap:{} {}/{}{}", codec.PayloadType, codec.Name, codec.ClockRate,
         codec.Channels == 0 ? "" : Format("/{}", codec.Channels));
    if (!codec.Parameters.empty()) line(to, "a=fmtp:{} {}", codec.PayloadType, codec.Parameters);
    for (const auto& kind : codec.Feedback) line(to, "a=rtcp-fb:{} {}", codec.PayloadType, kind);
}

void writeMedia(std::string& to, const Section& section) {
    // The first index is Sends, the second Receives: a section that only receives takes [0][1],
    // "recvonly".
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
    // Each format brings its own leading space, so codecs 96 and 97 give " 96 97" and the "m="
    // pattern has no space before the last value.
    std::string formats = section.Codecs.empty() ? " " + section.Formats : "";
    for (const auto& codec : section.Codecs) formats += Format(" {}", codec.PayloadType);
    line(to, "m={} {} {}{}", section.Kind, section.Rejected ? 0 : discardPort, section.Protocol,
         formats);
    line(to, "c=IN IP4 0.0.0.0");
    if (!section.Mid.empty()) line(to, "a=mid:{}", section.Mid);
    // A rejected section keeps its "m=" line, with port 0, and its mid, so the sections after it
    // keep their positions. Transport and media lines would have no use there.
    if (section.Rejected) return;
    writeTransport(to, section.Transport);
    if (section.Kind == "application") {
        line(to, "a=sctp-port:{}", sctpPort);
    } else {
        writeMedia(to, section);
    }
}

}  // namespace

std::string Text(const Description& description) {
    std::string text;
    line(text, "v=0");
    line(text, "o=- {} {} IN IP4 0.0.0.0", description.SessionID, description.Version);
    line(text, "s=-");
    line(text, "t=0 0");
    if (description.Lite) line(text, "a=ice-lite");
    // Each mid has a space before it, so "a" and "v" end up as "a=group:BUNDLE a v". Without mids
    // the line is left out.
    std::string mids;
    for (const auto& mid : description.Bundle) mids += " " + mid;
    if (!mids.empty()) line(text, "a=group:BUNDLE{}", mids);
    for (const auto& section : description.Sections) writeSection(text, section);
    return text;
}

}  // namespace tarnwel::sdp
