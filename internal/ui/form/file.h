#pragma once

#include <string>
#include <string_view>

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

}  // namespace tarnwel::form
