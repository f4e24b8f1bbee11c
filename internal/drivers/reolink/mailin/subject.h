#pragma once

#include <string>
#include <string_view>

namespace tarnwel::reolink::mailin {

// Returns the subject from a mail's header section (RFC 5322). It decodes encoded words (RFC 2047),
// but leaves those in an unknown character set as they are. Empty if the header is malformed.
std::string subject(std::string_view header);

}  // namespace tarnwel::reolink::mailin
