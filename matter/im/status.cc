/*
 * Carries a status through the general Error type and back. AsError stores the whole StatusIB in a
 * statusFields attached to the error, next to a readable text; StatusOf looks for those fields and
 * never parses the text. An error without them counts as Failure.
 */
#include "matter/im/status.h"

#include "base/text.h"

namespace tarnwel::im {

namespace {

// Local to this file, so that only AsError makes such fields and only StatusOf reads them.
class statusFields : public ErrorFields {
public:
    explicit statusFields(StatusIB status) : Status(status) {}
    const StatusIB Status;
};

// There is no default case, so a compiler can warn when a new Status has no name here.
const char* nameOf(Status status) {
    switch (status) {
        case Status::Success: return "SUCCESS";
        case Status::Failure: return "FAILURE";
        case Status::InvalidSubscription: return "INVALID_SUBSCRIPTION";
        case Status::UnsupportedAccess: return "UNSUPPORTED_ACCESS";
        case Status::UnsupportedEndpoint: return "UNSUPPORTED_ENDPOINT";
        case Status::InvalidAction: return "INVALID_ACTION";
        case Status::UnsupportedCommand: return "UNSUPPORTED_COMMAND";
        case Status::InvalidCommand: return "INVALID_COMMAND";
        case Status::UnsupportedAttribute: return "UNSUPPORTED_ATTRIBUTE";
        case Status::ConstraintError: return "CONSTRAINT_ERROR";
        case Status::UnsupportedWrite: return "UNSUPPORTED_WRITE";
        case Status::ResourceExhausted: return "RESOURCE_EXHAUSTED";
        case Status::NotFound: return "NOT_FOUND";
        case Status::UnreportableAttribute: return "UNREPORTABLE_ATTRIBUTE";
        case Status::InvalidDataType: return "INVALID_DATA_TYPE";
        case Status::UnsupportedRead: return "UNSUPPORTED_READ";
        case Status::DataVersionMismatch: return "DATA_VERSION_MISMATCH";
        case Status::Timeout: return "TIMEOUT";
        case Status::Busy: return "BUSY";
        case Status::AccessRestricted: return "ACCESS_RESTRICTED";
        case Status::UnsupportedCluster: return "UNSUPPORTED_CLUSTER";
        case Status::NoUpstreamSubscription: return "NO_UPSTREAM_SUBSCRIPTION";
        case Status::NeedsTimedInteraction: return "NEEDS_TIMED_INTERACTION";
        case Status::UnsupportedEvent: return "UNSUPPORTED_EVENT";
        case Status::PathsExhausted: return "PATHS_EXHAUSTED";
        case Status::TimedRequestMismatch: return "TIMED_REQUEST_MISMATCH";
        case Status::FailsafeRequired: return "FAILSAFE_REQUIRED";
        case Status::InvalidInState: return "INVALID_IN_STATE";
        case Status::NoCommandResponse: return "NO_COMMAND_RESPONSE";
        case Status::DynamicConstraintError: return "DYNAMIC_CONSTRAINT_ERROR";
        case Status::AlreadyExists: return "ALREADY_EXISTS";
        case Status::InvalidTransportType: return "INVALID_TRANSPORT_TYPE";
    }
    // Reached for codes outside the enumeration: a Status can hold any uint8_t, such as one that a
    // StatusResponse brought.
    return nullptr;
}

}  // namespace

std::string String(Status status) {
    const auto* name = nameOf(status);
    // A null must not become a std::string, so it is tested first. Code 0x05, for example, gives
    // "status 0x05".
    return name != nullptr ? name : Format("status 0x{:02x}", static_cast<uint8_t>(status));
}

Error AsError(Status status) { return AsError(StatusIB{status, std::nullopt}); }

Error AsError(const StatusIB& status) {
    auto text = "im: " + String(status.Status);
    // Presence decides, so a cluster status of 0 is shown too. Failure with 2 gives "im: FAILURE
    // (cluster status 0x2)".
    if (status.ClusterStatus) text += Format(" (cluster status {:#x})", *status.ClusterStatus);
    return {text, std::make_shared<statusFields>(status)};
}

StatusIB StatusOf(const Error& error) {
    const auto* fields = As<statusFields>(error);
    // The cluster status comes back along with the code; the fallback has none.
    return fields != nullptr ? fields->Status : StatusIB{Status::Failure, std::nullopt};
}

}  // namespace tarnwel::im
