#pragma once

#include <string>

#include "base/text.h"
#include "matter/pase/handshake.h"

namespace tarnwel::kit {

// Describes a step of a handshake: the message sent and the reason of a failure. "0x21",
// "0100000000000200, pase: …" for a report, or "nothing". The test's package must depend on
// matter/pase.
inline std::string Show(const pase::Outcome& outcome) {
    std::string text = "nothing";
    if (outcome.Reply.Opcode == pase::StatusReport::Opcode) {
        text = Hex(outcome.Reply.Payload);
    } else if (outcome.Reply.Opcode != 0) {
        text = Format("{:#x}", outcome.Reply.Opcode);
    }
    return outcome.Failure ? text + ", " + outcome.Failure->Text() : text;
}

}  // namespace tarnwel::kit
