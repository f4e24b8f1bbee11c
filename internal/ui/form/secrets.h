#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// Keeps a file's secrets off the page while its text is edited there. It works on the text, not on
// parsed JSON: the file keeps its layout, and one that no longer parses still hides its secrets.
namespace tarnwel::form {

// Shown in place of a secret. If a name occurs more than once, " #1", " #2" and so on follow.
inline constexpr std::string_view Marker = "(saved; leave this to keep it)";

// Replaces the string values of members with these names by markers, at any depth. Empty ones stay,
// but count for the numbering.
std::string Redact(std::string_view content, const std::vector<std::string>& names);

// Replaces the markers by the secrets in `stored`, octet for octet. Fails if a marker is left over,
// since it would be saved in place of the secret.
Result<std::string> Unredact(std::string_view edited, std::string_view stored,
                             const std::vector<std::string>& names);

}  // namespace tarnwel::form
