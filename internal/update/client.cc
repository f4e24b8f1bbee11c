/*
 * Fetches the latest version and the files of a release over HTTP, and unpacks the server from the
 * Linux archive. Both Latest and Download go through get, which tries one base address after
 * another, and getFrom, which makes a single request with a size limit. Download returns a file
 * only after a chain of checks: a known key signs the list of checksums, and the list vouches for
 * the file.
 */
#include "internal/update/client.h"

#include "base/text.h"
#include "platform/archive/tar.h"
#include "platform/crypto/hash.h"

namespace tarnwel::update {
namespace {

constexpr size_t maxVersionFile = 256;
constexpr size_t maxSums = size_t{64} << 10;

}  // namespace

Result<Client> Client::Of(const Site& site) {
    if (!site.IsSet()) return Error("no release site is set");
    Client client;
    client.Bases = site.Bases;
    TRY(client.Keys, ParseKeys(site.Keys));
    client.HTTP = http::NewClient({.Limit = std::chrono::seconds(120)});
    return client;
}

// Takes the first word, so blanks and notes around it don't matter: "1.0.360\nand further notes"
// gives "1.0.360".
Result<std::string> Client::Latest(const Context& context) const {
    TRY(const auto text, get(context, "VERSION.txt", maxVersionFile));
    const auto words = Words(text);
    if (words.empty()) return Error("VERSION.txt is empty");
    if (!Parse(words.front())) {
        return Errorf("VERSION.txt doesn't start with a version: {}",
                      QuoteStart(words.front(), 20));
    }
    return std::string(words.front());
}

Result<std::string> Client::Download(const Context& context, const std::string& file,
                                     size_t max) const {
    // Checked here and not in Of, because Latest works without keys.
    if (Keys.empty()) return Error("this helper has no release key to check updates with");
    TRY(const auto sums, get(context, "SHA256SUMS.txt", maxSums));
    const auto signatures = get(context, "SHA256SUMS.txt.sig", MaxSignatures);
    if (!signatures) return Wrap("the release isn't signed", signatures.error());
    // Must come before the list is read, since the checksum counts only if the list is signed.
    TRY(Verify(sums, *signatures, Keys));
    const auto expected = Checksum(sums, file);
    // A SHA-256 checksum has 64 hex digits; any other length means that there is no usable entry.
    if (expected.size() != 64) return Error(file + " isn't in SHA256SUMS.txt");
    TRY(auto content, get(context, file, max));
    if (Hex(crypto::Sha256(AsBytes(content))) != expected) {
        return Error(file + " doesn't match its checksum");
    }
    return content;
}

Result<std::string> Client::get(const Context& context, const std::string& file, size_t max) const {
    // Bases must not be empty. Each further failure is added to the message, so the final error
    // names all addresses tried. Once the context has ended, the rest are skipped, as they would
    // fail too.
    auto got = getFrom(Bases.front(), context, file, max);
    for (size_t i = 1; i < Bases.size() && !got && !context.Ended(); i++) {
        auto other = getFrom(Bases[i], context, file, max);
        if (other) return other;
        got = Error(Format("{} (and from {}: {})", got.error(), Bases[i], other.error()),
                    got.error(), other.error());
    }
    return got;
}

Result<std::string> Client::getFrom(const std::string& base, const Context& context,
                                    const std::string& file, size_t max) const {
    http::ClientRequest request;
    request.Url = base.substr(0, base.find_last_not_of('/') + 1) + "/" + file;
    request.Headers = {{"User-Agent", "Tarnwel-Helper"}};
    request.MaxBodySize = max;
    TRY(auto response, HTTP->Do(context, request));
    if (response.Status != 200) return Errorf("{}: {}", file, response.StatusText());
    // Without this, a body cut off at the limit would pass for the whole file.
    if (response.BodyCut) return Errorf("{} is bigger than {} bytes", file, max);
    return std::move(response.Body);
}

Result<Bytes> LinuxBinary(ByteView archive) {
    archive::TarReader entries(archive);
    while (true) {
        TRY(const auto entry, entries.Next());
        if (!entry) return Error("the download has no tarnwel-server");
        if (entry->Name != "tarnwel-server" && entry->Name != "./tarnwel-server") continue;
        // A link, a folder or an empty entry of that name ends the search with an error, as does
        // one above 200 MiB.
        if (entry->Kind != archive::Kind::File || entry->Size < 1 || entry->Size > MaxRelease) {
            return Error("the download's tarnwel-server isn't a plain file");
        }
        return entries.Content(MaxRelease);
    }
}

}  // namespace tarnwel::update
