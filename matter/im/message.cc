/*
 * Turns received payloads into request structures and response structures into bytes. Every
 * Unmarshal begins with parse, which gives the outer structure, and then picks members by tag
 * number; the first failure ends it through TRY, so a half-filled request never gets out. Every
 * Marshal hands a lambda to marshal, which puts the structure and the revision around the members
 * that the lambda writes. Labels serve only the error text.
 */
#include "matter/im/message.h"

#include "matter/im/members.h"

namespace tarnwel::im {

namespace {

constexpr uint8_t revisionTag = 0xFF;

// Gives the message's structure. Its revision isn't checked: any is accepted.
Result<tlv::Node> parse(ByteView payload) {
    const auto message = tlv::DecodeStruct(payload);
    if (!message) return malformed(message.error().Text());
    // The value is dropped, but reading it still refuses a message whose revision is there and
    // can't be read.
    std::optional<uint8_t> revision;
    TRY(read(*message, revisionTag, "InteractionModelRevision", revision));
    return *message;
}

template <class Members>
Result<Bytes> marshal(const Members& members) {
    tlv::Writer to;
    to.StartStruct();
    // The revision follows the members, so the lambda writes only its own tags and must close
    // whatever it opens.
    members(to);
    to.Uint(revisionTag, Revision);
    to.End();
    return to.Finish();
}

// A false is left out; readOrFalse takes an absent member as false in the same way.
void writeIfTrue(tlv::Writer& to, uint8_t tag, bool value) {
    if (value) to.Bool(tag, true);
}

// With no blocks it still writes an empty array, unlike writeReports, which then leaves the member
// out.
template <class Block>
void writeArray(tlv::Writer& to, uint8_t tag, const std::vector<Block>& blocks) {
    to.StartArray(tag);
    for (const auto& block : blocks) block.Write(to, tlv::Anonymous);
    to.End();
}

void writeReports(tlv::Writer& to, uint8_t tag, const std::vector<Value>& reports) {
    if (reports.empty()) return;
    to.StartArray(tag);
    for (const auto& report : reports) to.Copy(tlv::Anonymous, report);
    to.End();
}

// Takes three tags in a row: 0 to 2 in a ReadRequest, 3 to 5 in a SubscribeRequest. An absent
// array leaves its list empty, as what readArray says of its presence is dropped.
Result<void> readPaths(const tlv::Node& from, uint8_t firstTag, Query& into) {
    TRY(readArray(from, firstTag, "AttributeRequests", into.AttributeRequests));
    TRY(readArray(from, firstTag + 1, "EventRequests", into.EventRequests));
    TRY(readArray(from, firstTag + 2, "EventFilters", into.EventFilters));
    return {};
}

Result<void> readFilter(const tlv::Node& from, uint8_t firstTag, Query& into) {
    // FabricFiltered is a plain bool, not an optional, so a request without it is refused.
    TRY(read(from, firstTag, "IsFabricFiltered", into.FabricFiltered));
    TRY(readArray(from, firstTag + 1, "DataVersionFilters", into.DataVersionFilters));
    return {};
}

Result<bool> readOrFalse(const tlv::Node& from, uint8_t tag, const char* label) {
    std::optional<bool> value;
    TRY(read(from, tag, label, value));
    return value.value_or(false);
}

}  // namespace

Result<StatusResponse> StatusResponse::Unmarshal(ByteView payload) {
    TRY(const auto from, parse(payload));
    uint8_t code = 0;
    TRY(read(from, 0, "StatusResponseMessage.Status", code));
    // A code without a name in Status is kept as it is, not refused.
    return StatusResponse{static_cast<im::Status>(code)};
}

Result<Bytes> StatusResponse::Marshal() const {
    return marshal([&](tlv::Writer& to) { to.Uint(0, static_cast<uint8_t>(Status)); });
}

Result<ReadRequest> ReadRequest::Unmarshal(ByteView payload) {
    TRY(const auto from, parse(payload));
    ReadRequest request;
    TRY(readPaths(from, 0, request));
    TRY(readFilter(from, 3, request));
    return request;
}

Result<SubscribeRequest> SubscribeRequest::Unmarshal(ByteView payload) {
    TRY(const auto from, parse(payload));
    SubscribeRequest request;
    TRY(read(from, 0, "KeepSubscriptions", request.KeepSubscriptions));
    TRY(read(from, 1, "MinIntervalFloor", request.MinIntervalFloor));
    TRY(read(from, 2, "MaxIntervalCeiling", request.MaxIntervalCeiling));
    TRY(readPaths(from, 3, request));
    // Tag 6 is passed over: the event filters are at 5 and this part begins at 7.
    TRY(readFilter(from, 7, request));
    return request;
}

Result<Bytes> SubscribeResponse::Marshal() const {
    return marshal([&](tlv::Writer& to) {
        to.Uint(0, SubscriptionID);
        to.Uint(2, MaxInterval);
    });
}

Result<Bytes> ReportData::Marshal() const {
    return marshal([&](tlv::Writer& to) {
        writeOptional(to, 0, SubscriptionID);
        writeReports(to, 1, AttributeReports);
        writeReports(to, 2, EventReports);
        writeIfTrue(to, 3, MoreChunkedMessages);
        writeIfTrue(to, 4, SuppressResponse);
    });
}

Result<WriteRequest> WriteRequest::Unmarshal(ByteView payload) {
    TRY(const auto from, parse(payload));
    WriteRequest request;
    TRY(request.SuppressResponse, readOrFalse(from, 0, "SuppressResponse"));
    TRY(read(from, 1, "TimedRequest", request.TimedRequest));
    TRY(const bool present, readArray(from, 2, "WriteRequests", request.WriteRequests));
    // An empty array passes; only an absent one is refused.
    if (!present) return malformed("WriteRequests missing");
    TRY(request.MoreChunkedMessages, readOrFalse(from, 3, "MoreChunkedMessages"));
    return request;
}

Result<Bytes> WriteResponse::Marshal() const {
    return marshal([&](tlv::Writer& to) { writeArray(to, 0, WriteResponses); });
}

Result<InvokeRequest> InvokeRequest::Unmarshal(ByteView payload) {
    TRY(const auto from, parse(payload));
    InvokeRequest request;
    // Required here, whereas WriteRequest takes an absent SuppressResponse as false.
    TRY(read(from, 0, "SuppressResponse", request.SuppressResponse));
    TRY(read(from, 1, "TimedRequest", request.TimedRequest));
    TRY(const bool present, readArray(from, 2, "InvokeRequests", request.InvokeRequests));
    if (!present) return malformed("InvokeRequests missing");
    return request;
}

Result<Bytes> InvokeResponseMessage::Marshal() const {
    return marshal([&](tlv::Writer& to) {
        // Written even when false, unlike MoreChunkedMessages below.
        to.Bool(0, SuppressResponse);
        writeArray(to, 1, InvokeResponses);
        writeIfTrue(to, 2, MoreChunkedMessages);
    });
}

Result<TimedRequest> TimedRequest::Unmarshal(ByteView payload) {
    TRY(const auto from, parse(payload));
    TimedRequest request;
    TRY(read(from, 0, "TimeoutMs", request.TimeoutMs));
    return request;
}

}  // namespace tarnwel::im
