#pragma once

#include <memory>
#include <string>
#include <vector>

#include "internal/update/release.h"
#include "internal/update/site.h"
#include "platform/http/client.h"

namespace tarnwel::update {

// Fetches releases. It has no changing state, so any number of threads may use it at once.
struct Client {
    // Fails if no site is set, or one of its keys is malformed.
    static Result<Client> Of(const Site& site);

    std::vector<std::string> Bases;  // addresses; each is tried if those before it fail
    std::vector<ReleaseKey> Keys;    // one of them must have signed the release
    std::shared_ptr<http::Client> HTTP;

    // The version in the first line of "VERSION.txt".
    Result<std::string> Latest(const Context& context) const;
    // Returns the file after checking the signature and the checksum.
    Result<std::string> Download(const Context& context, const std::string& file, size_t max) const;

private:
    Result<std::string> get(const Context& context, const std::string& file, size_t max) const;
    Result<std::string> getFrom(const std::string& base, const Context& context,
                                const std::string& file, size_t max) const;
};

inline constexpr size_t MaxRelease = size_t{200} << 20;

// Extracts the program from a release's archive.
Result<Bytes> LinuxBinary(ByteView archive);

}  // namespace tarnwel::update
