/*
 * Translates the signalling of a WebRTC view between TLV8 bytes and structs, and keeps no state
 * between calls. A parser decodes the outer list, then picks items by number; the first failure
 * ends it, so the caller gets a complete message or an error. The encoders gather their items in a
 * list and pass it to tlv8::Encode. Candidates, keys and removals are TLV8 lists of their own,
 * nested in an item of the message. Item numbers belong to one message: the status is 4 in an
 * offer but 3 in the answer to a reoffer.
 */
#include "homekit/camera/webrtc.h"

#include "homekit/camera/items.h"

namespace tarnwel::camera {
namespace {

namespace candidateItem {
enum : uint8_t { Text = 1, Mid = 2, MLine = 3 };
}
namespace keyItem {
enum : uint8_t { Key = 1, KID = 2 };
}
namespace offerItem {  // an answer has the first three
enum : uint8_t { Session = 1, SDP = 2, Candidate = 3, Status = 4, Key = 5 };
}
namespace reofferItem {
enum : uint8_t { Session = 1, SDP = 2, Options = 3 };
}
namespace reofferAnswerItem {
enum : uint8_t { Session = 1, SDP = 2, Status = 3, Key = 4 };
}
namespace updateItem {
enum : uint8_t { Session = 1, Add = 2, Remove = 3 };
}
namespace controlItem {
enum : uint8_t { Session = 1, Command = 2 };
}

// Leaves out what the candidate doesn't have. The test for MLine is >= 0 because index 0 is a real
// m-line; only a negative one means none.
Bytes encodeCandidate(const Candidate& candidate) {
    Items items{Item(candidateItem::Text, AsBytes(candidate.Candidate))};
    if (!candidate.Mid.empty()) items.emplace_back(candidateItem::Mid, AsBytes(candidate.Mid));
    if (candidate.MLine >= 0) {
        items.push_back(u16(candidateItem::MLine, static_cast<uint32_t>(candidate.MLine)));
    }
    return tlv8::Encode(items);
}

Result<Candidate> decodeCandidate(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto text, required(items, candidateItem::Text));
    Candidate candidate{std::string(AsText(text)),
                        std::string(AsText(items.GetOrEmpty(candidateItem::Mid)))};
    // A missing item and an empty one both leave MLine at -1. Without this test, requiredNumber
    // would turn an optional item into a required one.
    if (!items.GetOrEmpty(candidateItem::MLine).empty()) {
        TRY(const auto index, requiredNumber(items, candidateItem::MLine));
        // Going through an unsigned type keeps the index from becoming negative, which would read
        // as none.
        candidate.MLine = static_cast<uint32_t>(index);
    }
    return candidate;
}

Bytes encodeSFrameKey(const SFrameKey& key) {
    return tlv8::Encode({{keyItem::Key, key.Key}, u64(keyItem::KID, key.KID)});
}

Result<SFrameKey> decodeSFrameKey(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto key, required(items, keyItem::Key));
    TRY(const auto kid, requiredNumber(items, keyItem::KID));
    return SFrameKey{Copy(key), kid};
}

// A removal is a nested list too, though only the key's ID is taken from it.
Result<uint64_t> decodeRemoval(ByteView value) {
    constexpr uint8_t kidItem = 1;
    TRY(const auto items, tlv8::Decode(value));
    return requiredNumber(items, kidItem);
}

// Keeps the order of the items. One bad element fails the whole list, while no items of the type
// give an empty vector, not an error.
template <class Element>
Result<std::vector<Element>> decodeAll(const Items& items, uint8_t type,
                                       Result<Element> (*decode)(ByteView)) {
    std::vector<Element> elements;
    for (const ByteView value : items.All(type)) {
        TRY(auto element, decode(value));
        elements.push_back(std::move(element));
    }
    return elements;
}

// Whether the options, if there are any, ask for SFrame.
Result<bool> offerSFrame(const Items& request, uint8_t optionsItem) {
    constexpr uint8_t sframeItem = 1;
    TRY(const auto options, optionalNested(request, optionsItem));
    // Missing options give code 0 and so false; a code other than 0 counts as a yes.
    return codeOrZero(options, sframeItem) != 0;
}

}  // namespace

Result<bool> ParseSolicitOffer(ByteView value) {
    constexpr uint8_t optionsItem = 1;
    TRY(const auto items, tlv8::Decode(value));
    return offerSFrame(items, optionsItem);
}

// An all-zero session counts as unset. An Offer with nothing but a Status of CameraOff is
// therefore encoded as that status alone.
Bytes Offer::Encode() const {
    Items items;
    if (Session != SessionID{}) items.emplace_back(offerItem::Session, Session);
    if (!SDP.empty()) items.emplace_back(offerItem::SDP, AsBytes(SDP));
    // In TLV8, neighbouring items of one type need a separator between them, or a reader can take
    // them for pieces of one value.
    appendList(items, offerItem::Candidate, separatedBy0, Candidates, encodeCandidate);
    items.push_back(u8(offerItem::Status, Status));
    if (SFrame) items.emplace_back(offerItem::Key, encodeSFrameKey(*SFrame));
    return tlv8::Encode(items);
}

// Uses the offer's item numbers, as the two messages share the first three. The session and the
// SDP must be there; candidates may be missing.
Result<Answer> ParseAnswer(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto session, requiredSession(items, offerItem::Session));
    TRY(const auto sdp, required(items, offerItem::SDP));
    TRY(auto candidates, decodeAll(items, offerItem::Candidate, decodeCandidate));
    return Answer{session, std::string(AsText(sdp)), std::move(candidates)};
}

Result<Reoffer> ParseReoffer(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto session, requiredSession(items, reofferItem::Session));
    TRY(const auto sdp, required(items, reofferItem::SDP));
    TRY(const bool wantsSFrame, offerSFrame(items, reofferItem::Options));
    return Reoffer{session, std::string(AsText(sdp)), wantsSFrame};
}

// Unlike Offer::Encode, this writes the session even with a refusal. An empty SDP and a missing
// key are left out.
Bytes ReofferAnswer(const SessionID& session, std::string_view sdp, SessionResult status,
                    const std::optional<SFrameKey>& key) {
    Items items{Item(reofferAnswerItem::Session, session)};
    if (!sdp.empty()) items.emplace_back(reofferAnswerItem::SDP, AsBytes(sdp));
    items.push_back(u8(reofferAnswerItem::Status, status));
    if (key) items.emplace_back(reofferAnswerItem::Key, encodeSFrameKey(*key));
    return tlv8::Encode(items);
}

// Either list may be empty. An ID that stands in both Add and Remove is passed on in both, so the
// order of applying them is up to the caller.
Result<SessionUpdate> ParseSessionUpdate(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    SessionUpdate update;
    TRY(update.Session, requiredSession(items, updateItem::Session));
    TRY(update.Add, decodeAll(items, updateItem::Add, decodeSFrameKey));
    TRY(update.Remove, decodeAll(items, updateItem::Remove, decodeRemoval));
    return update;
}

Result<WebRTCControl> ParseWebRTCControl(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto session, requiredSession(items, controlItem::Session));
    TRY(const auto command, requiredNumber(items, controlItem::Command));
    // A number without an enumerator survives the conversion: 7 arrives as WebRTCCommand{7}. A
    // switch over the command needs a default.
    return WebRTCControl{session, WebRTCCommand{static_cast<uint8_t>(command)}};
}

}  // namespace tarnwel::camera
