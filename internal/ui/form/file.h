#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "internal/cards/form.h"

namespace tarnwel::form {

inline constexpr size_t MaxFileSize = 256 << 10;
inline constexpr ErrorKind ErrTooBig{"the file is too big"};

// An editable file in its folder. It keeps no state: of two saves at once, the later one wins.
class File {
public:
    File(const cards::ConfigFile& description, std::string_view folder);

    bool Exists() const;
    bool Offered() const { return !description.OnlyIfPresent || Exists(); }

    // A missing file is empty.
    Result<std::string> ReadRaw() const;
    Result<std::string> ReadRedacted() const;

    // Puts the secrets back, checks the text and writes it. After a failure the file is unchanged.
    Result<void> Save(std::string_view text) const;
    Result<void> Remove() const;  // a missing file is no failure

private:
    const cards::ConfigFile& description;
    const std::string path;
};

// ---- Its secrets stay off the page while its text is edited there
// These work on the text, not on parsed JSON: the file keeps its layout, and one that no longer
// parses still hides its secrets.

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
