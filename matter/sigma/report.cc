/*
 * Translates between errors and the status reports that end a handshake; a missing fabric has its
 * own code in both directions.
 */
#include "matter/sigma/report.h"

#include "matter/sigma/sigma.h"

namespace tarnwel::sigma {

pase::Outcome failed(const Error& error) {
    const bool unknown = Is(error, ErrNoFabric);
    return {pase::FailureReply(unknown ? pase::NoSharedRoot : pase::InvalidParameter), error};
}

Error notEstablished(std::string_view why) { return Detailed(ErrFailed, why); }

Error reported(ByteView payload) {
    const auto report = pase::StatusReport::Unmarshal(payload);
    if (!report) return ErrMalformed;
    // Success cannot stand in for a message that is still due.
    if (report->Success()) return ErrUnexpected;
    return Detailed(report->ProtocolCode == pase::NoSharedRoot ? ErrNoFabric : ErrFailed,
                    report->Text());
}

}  // namespace tarnwel::sigma
