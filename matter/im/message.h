#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "matter/im/block.h"

// The messages of the interaction model. Unmarshal reads a controller's request and gives
// ErrMalformed if it is invalid; Marshal writes the device's messages.
namespace tarnwel::im {

enum class Opcode : uint8_t {
    StatusResponse = 1,
    ReadRequest,
    SubscribeRequest,
    SubscribeResponse,
    ReportData,
    WriteRequest,
    WriteResponse,
    InvokeRequest,
    InvokeResponse,
    TimedRequest,
};

inline constexpr uint8_t Revision = 12;  // of the interaction model, in every message sent

struct StatusResponse {
    im::Status Status = im::Status::Success;

    static Result<StatusResponse> Unmarshal(ByteView payload);
    Result<Bytes> Marshal() const;
};

// The common part of a read and a subscription.
struct Query {
    std::vector<AttributePath> AttributeRequests;
    std::vector<EventPath> EventRequests;
    std::vector<EventFilter> EventFilters;
    bool FabricFiltered = false;
    std::vector<DataVersionFilter> DataVersionFilters;
};

struct ReadRequest : Query {
    static Result<ReadRequest> Unmarshal(ByteView payload);
};

struct SubscribeRequest : Query {
    bool KeepSubscriptions = false;
    uint16_t MinIntervalFloor = 0;    // seconds
    uint16_t MaxIntervalCeiling = 0;  // seconds

    static Result<SubscribeRequest> Unmarshal(ByteView payload);
};

struct SubscribeResponse {
    uint32_t SubscriptionID = 0;
    uint16_t MaxInterval = 0;  // seconds

    Result<Bytes> Marshal() const;
};

struct ReportData {
    std::optional<uint32_t> SubscriptionID;
    std::vector<Value> AttributeReports;  // each from Encode(AttributeReport)
    std::vector<Value> EventReports;      // each from Encode(EventReport)
    bool MoreChunkedMessages = false;
    bool SuppressResponse = false;

    Result<Bytes> Marshal() const;
};

struct WriteRequest {
    bool SuppressResponse = false;
    bool TimedRequest = false;
    std::vector<AttributeData> WriteRequests;
    bool MoreChunkedMessages = false;

    static Result<WriteRequest> Unmarshal(ByteView payload);
};

struct WriteResponse {
    std::vector<AttributeStatus> WriteResponses;

    Result<Bytes> Marshal() const;
};

struct InvokeRequest {
    bool SuppressResponse = false;
    bool TimedRequest = false;
    std::vector<CommandData> InvokeRequests;

    static Result<InvokeRequest> Unmarshal(ByteView payload);
};

struct InvokeResponseMessage {
    bool SuppressResponse = false;
    std::vector<InvokeResponse> InvokeResponses;
    bool MoreChunkedMessages = false;

    Result<Bytes> Marshal() const;
};

struct TimedRequest {
    uint16_t TimeoutMs = 0;

    static Result<TimedRequest> Unmarshal(ByteView payload);
};

}  // namespace tarnwel::im
