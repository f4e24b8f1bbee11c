#pragma once

#include <memory>
#include <string>
#include <vector>

#include "internal/update/signature.h"
#include "internal/update/site.h"
#include "platform/http/client.h"

namespace tarnwel::update {

// Fetches releases. Holds no changing state: any number of threads may use one.
struct Client {
    // An error when the site is not set, or one of its keys is malformed.
    static Result<Client> Of(const Site& site);

    std::vector<std::string> Bases;  // addresses, each tried when those before it fail
    std::vector<ReleaseKey> Keys;    // one of them must have signed
    std::shared_ptr<http::Client> HTTP;

    // The version that "VERSION.txt" begins with.
    Result<std::string> Latest(const Context& context) const;
    // The file, once its checksum is known to be signed and matches.
    Result<std::string> Download(const Context& context, const std::string& file, size_t max) const;

private:
    Result<std::string> get(const Context& context, const std::string& file, size_t max) const;
    Result<std::string> getFrom(const std::string& base, const Context& context,
                                const std::string& file, size_t max) const;
};

inline constexpr size_t MaxRelease = size_t{200} << 20;

// The program out of a release's archive.
Result<Bytes> LinuxBinary(ByteView archive);

}  // namespace tarnwel::update
