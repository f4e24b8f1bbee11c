/*
 * Computes our half of an offer or answer from the configuration, and then what both halves agree
 * on. The offer and answer builders produce our sections; `agree` and `sharedTransport` compare
 * them with the peer's index by index, so a section must hold the same place in both lists. An
 * answer first treats each offered section alone, then applies the rules that span sections: which
 * ones the bundle allows, and which single section of a kind sends. Nothing is kept between calls;
 * earlier sections come in as an argument.
 */
#include "media/webrtc/negotiation.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::webrtc {
namespace {

constexpr auto rtpProtocol = "UDP/TLS/RTP/SAVPF";
constexpr auto transportFeedback = "transport-cc";
constexpr auto transportSequenceURI =
    "http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01";
// Used only in our own offers. An answer repeats the offer's ID, and `agree` reads the ID from the
// peer's description.
constexpr uint8_t offeredTransportSequenceID = 3;
constexpr size_t maxCredentialSize = 256;

bool isRTX(const sdp::Codec& codec) { return SameIgnoringCase(codec.Name, "rtx"); }

// An RTX codec names its original by payload type: with "apt" 96 it belongs to the codec numbered
// 96 in the same list. RTX entries are skipped, so one can't count as the original of another. The
// result points into `codecs` and is null if nothing matches.
const sdp::Codec* originalOf(const sdp::Codec& rtx, const std::vector<sdp::Codec>& codecs) {
    const auto found = std::ranges::find_if(codecs, [&](const sdp::Codec& one) {
        return !isRTX(one) && Format("{}", one.PayloadType) == rtx.Parameter("apt");
    });
    return found == codecs.end() ? nullptr : &*found;
}

// We don't decode the payload, so H.264's profile and level don't matter, but the framing does.
const sdp::Codec* findCodec(const std::vector<sdp::Codec>& codecs, const sdp::Codec& wanted) {
    const auto found = std::ranges::find_if(codecs, [&](const sdp::Codec& one) {
        // A missing parameter counts as its default, so an H.264 codec without
        // "packetization-mode" equals one with mode 0 but not one with mode 1. Codecs that use
        // neither parameter get the same default on both sides and pass. Payload types and "apt"
        // are not compared: RTX entries with equal clock rates match, and callers must check the
        // originals themselves.
        const auto same = [&](std::string_view name, std::string_view otherwise) {
            return one.Parameter(name, otherwise) == wanted.Parameter(name, otherwise);
        };
        return SameIgnoringCase(one.Name, wanted.Name) && one.ClockRate == wanted.ClockRate &&
               same("packetization-mode", "0") && same("profile-id", "1");
    });
    return found == codecs.end() ? nullptr : &*found;
}

std::vector<sdp::Codec> commonCodecs(const Media& media, const sdp::Section& offered) {
    std::vector<sdp::Codec> common;
    // Follows the offer's order and keeps its payload types. Each codec is a copy, because its
    // feedback is cut down below. Two offered codecs that match the same one of ours both stay.
    for (auto codec : offered.Codecs) {
        const auto* ours = findCodec(media.Codecs, codec);
        if (ours == nullptr) continue;
        if (isRTX(codec)) {
            // RTX is of use only together with its original, so it is dropped when the original is
            // missing from the offer or isn't one of ours.
            const auto* original = originalOf(codec, offered.Codecs);
            if (original == nullptr || findCodec(media.Codecs, *original) == nullptr) continue;
        }
        // Keeps the feedback that both sides list. Transport-wide feedback is the exception: the
        // configured codecs needn't list it, as it follows from receiving, just as in our offers.
        std::erase_if(codec.Feedback, [&](const std::string& kind) {
            return !ours->HasFeedback(kind) && !(media.Receives && kind == transportFeedback);
        });
        common.push_back(std::move(codec));
    }
    return common;
}

sdp::Source sourceOf(const identity& own, Kind kind) {
    return {own.SSRC(kind), own.cname, "tarnwel", std::string(Text(kind))};
}

const Media* mediaFor(const Config& config, const sdp::Section& section) {
    const auto found = std::ranges::find_if(
        config.Media, [&](const Media& media) { return Text(media.Kind) == section.Kind; });
    return found == config.Media.end() ? nullptr : &*found;
}

// Uses only this section; the rest is decided later.
sdp::Section answerSection(const Config& config, const sdp::Section& offered) {
    sdp::Section section{offered.Kind, offered.Protocol, offered.Formats, offered.Mid};
    const auto* media = mediaFor(config, offered);
    if (media != nullptr) section.Codecs = commonCodecs(*media, offered);
    // A data channel section has no codecs here, so an empty list must not reject it.
    section.Rejected =
        offered.Rejected || (section.Codecs.empty() && offered.Kind != "application");
    // Directions are mirrored: we can send only where the offer receives, and the other way round.
    section.Sends = media != nullptr && media->Sends && offered.Receives;
    section.Receives = media != nullptr && media->Receives && offered.Sends;
    if (const auto id = offered.Extensions.find(transportSequenceURI);
        section.Receives && id != offered.Extensions.end()) {
        section.Extensions.insert(*id);
    }
    return section;
}

// Our stream of a kind has one SSRC, so one section at most may send it. The loop clears `Sends`
// on each section of the kind and remembers one that could send. The first usable section wins
// unless a later one already carried the stream: if 0 and 2 both qualify and `before[2]` has a
// source, 2 replaces 0. `before` may be shorter than `sections`, as a later offer can add some.
void chooseSender(std::vector<sdp::Section>& sections, const std::vector<sdp::Section>& before,
                  const sdp::Source& source, Kind kind) {
    sdp::Section* chosen = nullptr;
    for (size_t i = 0; i < sections.size(); i++) {
        auto& section = sections[i];
        if (section.Kind != Text(kind) || !std::exchange(section.Sends, false)) continue;
        const bool sentBefore = i < before.size() && !before[i].Sources.empty();
        if (!section.Rejected && (chosen == nullptr || sentBefore)) chosen = &section;
    }
    if (chosen == nullptr) return;
    chosen->Sends = true;
    chosen->Sources = {source};
}

// `section` supplies the payload types, and `ours` is only the list to check them against; the
// second call in `agreeOn` swaps the two roles.
void addReceiving(terms& agreed, Kind kind, const sdp::Section& section, const sdp::Section& ours) {
    for (const auto& codec : section.Codecs) {
        if (findCodec(ours.Codecs, codec) == nullptr) continue;
        terms::payload payload{kind, codec};
        if (isRTX(codec)) {
            const auto* original = originalOf(codec, section.Codecs);
            if (original == nullptr) continue;
            payload.resends = original->PayloadType;
        }
        agreed.receiving.emplace(codec.PayloadType, std::move(payload));
    }
}

void agreeOn(terms& agreed, const Config& config, const sdp::Section& ours,
             const sdp::Section& theirs) {
    const auto kind = ours.Kind == Text(Kind::Audio) ? Kind::Audio : Kind::Video;
    if (ours.Sends && theirs.Receives) {
        // The first configured codec is looked up in the peer's list, so the entry carries the
        // peer's payload type. The media exists and has a codec, because a section of ours has
        // `Sends` and codecs only by way of it.
        const auto* sent = findCodec(theirs.Codecs, mediaFor(config, ours)->Codecs.front());
        if (sent != nullptr) agreed.sending.emplace(kind, *sent);
    }
    if (!ours.Receives) return;
    // If an answer has given a codec another number than our offer, packets may use either.
    addReceiving(agreed, kind, theirs, ours);
    // Must come second: `emplace` keeps an existing entry. If we offered H.264 as 96 and the
    // answer says 102, both numbers lead to it, but if the answer uses 96 for another common
    // codec, the answer's meaning stays.
    addReceiving(agreed, kind, ours, theirs);
    agreed.repairs.insert(theirs.Repairs.begin(), theirs.Repairs.end());
    if (const auto id = theirs.Extensions.find(transportSequenceURI);
        id != theirs.Extensions.end()) {
        agreed.transportSequenceID = id->second;
    }
}

}  // namespace

std::string_view Text(Kind kind) { return kind == Kind::Audio ? "audio" : "video"; }

std::string_view Text(State state) {
    constexpr std::string_view names[] = {"new",          "connecting", "connected",
                                          "disconnected", "failed",     "closed"};
    // The names must stand in the order of the enumerators, whose values are the indices.
    return names[static_cast<size_t>(state)];
}

// Some peers read an SSRC as a signed number, and browsers use 1 themselves.
identity::identity(crypto::Random& random)
    : firstSSRC(static_cast<uint32_t>(2 + random.Below(INT32_MAX - 4))),
      cname(Hex(random.Octets(8))) {}

std::vector<sdp::Section> offerSections(const Config& config, const identity& own) {
    std::vector<sdp::Section> sections;
    for (const auto& media : config.Media) {
        sdp::Section section{.Kind = std::string(Text(media.Kind)),
                             .Protocol = rtpProtocol,
                             .Mid = Format("{}", sections.size()),
                             .Sends = media.Sends,
                             .Receives = media.Receives,
                             .Codecs = media.Codecs};
        if (media.Sends) section.Sources = {sourceOf(own, media.Kind)};
        if (media.Receives) section.Extensions[transportSequenceURI] = offeredTransportSequenceID;
        for (auto& codec : section.Codecs) {
            if (media.Receives && !isRTX(codec)) codec.Feedback.emplace_back(transportFeedback);
        }
        sections.push_back(std::move(section));
    }
    return sections;
}

std::vector<sdp::Section> answerSections(const Config& config, const identity& own,
                                         const sdp::Description& offer,
                                         const std::vector<sdp::Section>& before) {
    std::vector<sdp::Section> sections;
    bool taken = false;  // without a bundle, the only transport serves one section
    for (const auto& offered : offer.Sections) {
        auto& section = sections.emplace_back(answerSection(config, offered));
        // With a bundle, sections outside it are rejected. Without one, the first accepted section
        // takes the transport: of audio and video, in that order, only audio remains.
        if (offer.Bundle.empty() ? taken : std::ranges::count(offer.Bundle, offered.Mid) == 0) {
            section.Rejected = true;
        }
        if (section.Rejected) section.Codecs.clear();
        taken = taken || !section.Rejected;
    }
    // Only now is it settled which sections are rejected, and `chooseSender` must not pick one of
    // those.
    for (const auto kind : {Kind::Audio, Kind::Video}) {
        chooseSender(sections, before, sourceOf(own, kind), kind);
    }
    return sections;
}

terms agree(const Config& config, const std::vector<sdp::Section>& ours,
            const sdp::Description& theirs) {
    terms agreed;
    for (size_t i = 0; i < ours.size(); i++) {
        if (ours[i].Rejected || theirs.Sections[i].Rejected) continue;
        if (ours[i].Kind == "application") agreed.dataChannels = true;
        if (!ours[i].Codecs.empty()) agreeOn(agreed, config, ours[i], theirs.Sections[i]);
    }
    return agreed;
}

Result<sdp::Transport> sharedTransport(const std::vector<sdp::Section>& ours,
                                       const sdp::Description& theirs) {
    std::optional<sdp::Transport> shared;
    std::vector<std::string> candidates;
    bool inUse = false;
    for (size_t i = 0; i < ours.size(); i++) {
        const auto& section = theirs.Sections[i];
        if (section.Rejected) continue;
        inUse = inUse || !ours[i].Rejected;
        // The first usable section with credentials is taken, but the section that heads the
        // bundle replaces it. With the bundle "1 0", section 0 is taken first and section 1 then
        // overrides it.
        const bool leads = !theirs.Bundle.empty() && section.Mid == theirs.Bundle.front();
        if (!section.Transport.Fragment.empty() && (!shared || leads)) shared = section.Transport;
        if (candidates.empty()) candidates = section.Transport.Candidates;
    }
    if (!inUse) return Detailed(ErrNegotiation, "no media in common");
    // A name or password of more than 256 octets counts as missing, like an empty password.
    if (!shared || shared->Password.empty() ||
        std::max(shared->Fragment.size(), shared->Password.size()) > maxCredentialSize) {
        return Detailed(ErrNegotiation, "no ICE credentials");
    }
    if (shared->Fingerprints.empty()) return Detailed(ErrNegotiation, "no fingerprint");
    // Candidates may stand in another section than the one chosen; the first list found fills the
    // gap.
    if (shared->Candidates.empty()) shared->Candidates = std::move(candidates);
    return *std::move(shared);
}

}  // namespace tarnwel::webrtc
