/*
 * Finds the values of submitted fields by name, and words an integration's state and its button.
 */
#include "internal/cards/integration.h"

namespace tarnwel::cards {

std::vector<std::string> Submitted::All(std::string_view name) const {
    std::vector<std::string> values;
    for (const auto& field : *this) {
        if (field.Name == name) values.push_back(field.Value);
    }
    return values;
}

std::string Integration::Done() const { return Status ? Status() : ""; }

std::string Integration::Button() const {
    if (!Card.empty()) return Card;
    if (Kind == Flow::Setup) return "Set up " + Name;
    // Without a Status, Done is empty, so the button says "Add".
    return (Done().empty() ? "Add " : "Update ") + Name;
}

}  // namespace tarnwel::cards
