#pragma once

#include <string>
#include <string_view>

namespace tarnwel::reolink::mailin {

// The subject in a mail's header section (RFC 5322), with its encoded words (RFC 2047) decoded. One
// in an unknown character set stays as it was written; that of a malformed header is empty.
std::string subject(std::string_view header);

}  // namespace tarnwel::reolink::mailin
