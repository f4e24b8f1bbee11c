#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/result.h"

// Status codes of Matter's interaction model: reads, writes, commands and subscriptions.
namespace tarnwel::im {

// The result of an interaction or of one of its paths. A function that gives a Result may return
// one:
//
//     if (level > 254) return im::Status::ConstraintError;
enum class Status : uint8_t {
    Success = 0x00,
    Failure = 0x01,
    InvalidSubscription = 0x7D,
    UnsupportedAccess = 0x7E,
    UnsupportedEndpoint = 0x7F,
    InvalidAction = 0x80,
    UnsupportedCommand = 0x81,
    InvalidCommand = 0x85,
    UnsupportedAttribute = 0x86,
    ConstraintError = 0x87,
    UnsupportedWrite = 0x88,
    ResourceExhausted = 0x89,
    NotFound = 0x8B,
    UnreportableAttribute = 0x8C,
    InvalidDataType = 0x8D,
    UnsupportedRead = 0x8F,
    DataVersionMismatch = 0x92,
    Timeout = 0x94,
    Busy = 0x9C,
    AccessRestricted = 0x9D,
    UnsupportedCluster = 0xC3,
    NoUpstreamSubscription = 0xC5,
    NeedsTimedInteraction = 0xC6,
    UnsupportedEvent = 0xC7,
    PathsExhausted = 0xC8,
    TimedRequestMismatch = 0xC9,
    FailsafeRequired = 0xCA,
    InvalidInState = 0xCB,
    NoCommandResponse = 0xCC,
    DynamicConstraintError = 0xCF,
    AlreadyExists = 0xD0,
    InvalidTransportType = 0xD1,
};

std::string String(Status status);  // "BUSY"; "status 0x02" for a code without a name
Error AsError(Status status);       // "im: BUSY"

// A status, with the cluster's own code if it has one. It can be returned as a failure too.
struct StatusIB {
    im::Status Status = im::Status::Success;
    std::optional<uint8_t> ClusterStatus;

    bool operator==(const StatusIB&) const = default;
};

Error AsError(const StatusIB& status);

// The status for the controller: the one that the error is or wraps, otherwise Failure.
StatusIB StatusOf(const Error& error);

template <class T>
StatusIB StatusOf(const Result<T>& result) {
    return result ? StatusIB{} : StatusOf(result.error());
}

}  // namespace tarnwel::im
