#include "matter/sigma/report.h"

#include "base/text.h"
#include "matter/sigma/sigma.h"

namespace tarnwel::sigma {
namespace {

Error because(const ErrorKind& kind, std::string_view why) {
    return {Format("{}: {}", kind.Text, why), kind};
}

}  // namespace

pase::Outcome failed(const Error& error) {
    const bool unknown = Is(error, ErrNoFabric);
    return {pase::FailureReply(unknown ? pase::NoSharedRoot : pase::InvalidParameter), error};
}

Error notEstablished(std::string_view why) { return because(ErrFailed, why); }

Error reported(ByteView payload) {
    const auto report = pase::StatusReport::Unmarshal(payload);
    if (!report) return ErrMalformed;
    if (report->Success()) return ErrUnexpected;
    return because(report->ProtocolCode == pase::NoSharedRoot ? ErrNoFabric : ErrFailed,
                   report->Text());
}

}  // namespace tarnwel::sigma
