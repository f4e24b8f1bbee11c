#pragma once

#include <string>
#include <utility>

#include "internal/cards/integration.h"

namespace tarnwel::kit {

// One visitor's way through a card on the page.
class CardFlow {
public:
    explicit CardFlow(cards::Integration card) : card(std::move(card)) {}

    // Submits the current step, and continues with the next if there is one. Gives "error: " and
    // the failure, or the content of the result:
    //
    //     prompt: Change Lamp. | fields: [name=Lamp seconds=0]
    //     found: [Lamp] | note: It starts off.
    std::string Submit(const cards::Submitted& form);
    // For a step that waits on a clock that the test moves.
    std::string Submit(const Context& context, const cards::Submitted& form);

private:
    const cards::Integration card;
    int step = 0;
    cards::Carried carried;
};

}  // namespace tarnwel::kit
