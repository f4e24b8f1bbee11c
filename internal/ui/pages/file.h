#pragma once

#include "internal/ui/form/file.h"
#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// The editor of the drivers' configuration files: a form where the file has one, or its JSON text.
// A post that is refused changes nothing, and what was typed stays on the page.
http::Response FilePage(Frame& frame, Visit& visit);
http::Response FilePost(Frame& frame, Visit& visit);

// Enough for the largest file with each octet sent as "%XX", and for the other fields.
inline constexpr size_t MaxFilePostSize = 3 * form::MaxFileSize + 1024;

}  // namespace tarnwel::ui::pages
