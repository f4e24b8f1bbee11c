#include "internal/cards/integration.h"

namespace tarnwel::cards {

std::string Integration::Done() const { return Status ? Status() : ""; }

std::string Integration::Button() const {
    if (!Card.empty()) return Card;
    if (Kind == Flow::Setup) return "Set up " + Name;
    return (Done().empty() ? "Add " : "Update ") + Name;
}

}  // namespace tarnwel::cards
