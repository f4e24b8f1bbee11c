#pragma once

#include "internal/cards/form.h"

// There is no driver for Hue lights. People who have a "hue.json" can still edit and remove it.
namespace tarnwel::hue {

// Its check accepts only the form's members, each with a value of its field's kind.
cards::ConfigFile File();

}  // namespace tarnwel::hue
