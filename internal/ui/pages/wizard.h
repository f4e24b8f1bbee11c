#pragma once

#include "internal/ui/pages/frame.h"

// The three steps that follow the first password: the helper's settings, a restart, pairing.
namespace tarnwel::ui::pages {

http::Response Wizard(Frame& frame, Visit& visit);
http::Response WizardPost(Frame& frame, Visit& visit);

}  // namespace tarnwel::ui::pages
