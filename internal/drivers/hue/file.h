#pragma once

#include "internal/cards/form.h"

// There is no driver for Hue lights. Whoever has a "hue.json" can still edit and remove it.
namespace tarnwel::hue {

// Its check takes only the members of its form, each with a value of its field's kind.
cards::ConfigFile File();

}  // namespace tarnwel::hue
