#pragma once

#include <string>
#include <string_view>

#include "internal/ui/pages/frame.h"

// What the pages of add.h show.
namespace tarnwel::ui::pages {

Markup AddList(const Config& config);

Markup AddHead(const cards::Integration& card);
Markup AddNotHome();
// `token` is empty in the first step.
Markup AddStep(const cards::Integration& card, const cards::StepResult& step,
               std::string_view token);

struct AddOutcome {
    cards::StepResult Result;
    std::vector<std::string> ToPair;  // those of Result.Pair that aren't in Home yet
    std::string Code;                 // the bridge's setup code, if it is needed and known
    bool BridgeOn = false;            // this flow has turned the bridge on for the next start
};
Markup AddDone(const Frame& frame, const cards::Integration& card, const AddOutcome& outcome);

// Whether text typed into such a field must never be sent back to the browser.
bool IsSecret(cards::Input type);

}  // namespace tarnwel::ui::pages
