/*
 * Finds the subject in a mail's header and decodes it. fieldOf picks and unfolds the first
 * matching field, then decodeWords goes through its text and replaces encoded words with the help
 * of takeWord and appendWord. The parsers consume a view from the front and leave it untouched on
 * failure, so a piece that doesn't parse can be kept as plain text.
 */
#include <optional>

#include "base/base64.h"
#include "base/text.h"
#include "internal/drivers/reolink/mailin/server.h"

namespace tarnwel::reolink::mailin {
namespace {

constexpr auto nowhere = std::string_view::npos;

// Removes everything up to and including `end` from `text`. Returns it without `end`.
std::optional<std::string_view> takeUntil(std::string_view& text, std::string_view end) {
    const size_t at = text.find(end);
    if (at == nowhere) return std::nullopt;
    const auto taken = text.substr(0, at);
    text.remove_prefix(at + end.size());
    return taken;
}

// Returns the first field of this name, unfolded.
std::string fieldOf(std::string_view header, std::string_view wanted) {
    // An optional, so that a first field with an empty value still counts as found and a second
    // one can't replace it.
    std::optional<std::string> value;
    bool anyField = false;
    bool inWanted = false;
    while (auto line = takeUntil(header, "\r\n")) {
        if (line->starts_with(' ') || line->starts_with('\t')) {
            // A continuation with nothing to continue makes the header malformed.
            if (!anyField) return "";
            if (inWanted && value) value->append(" ").append(Trim(*line));
            continue;
        }
        const auto name = takeUntil(*line, ":");
        // A line without a colon voids the whole result, even if the subject was already read.
        if (!name) return "";
        anyField = true;
        inWanted = !value && SameIgnoringCase(*name, wanted);
        if (inWanted) value = Trim(*line);
    }
    return value.value_or("");
}

// Decodes "Gr=C3=BC=C3=9Fe_dich".
std::optional<Bytes> decodeQ(std::string_view text) {
    Bytes into;
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] != '=') {
            into.push_back(static_cast<uint8_t>(text[i] == '_' ? ' ' : text[i]));
            continue;
        }
        // At the end of the text the piece is empty rather than out of range, hence the check for
        // an empty result: "a=" isn't valid.
        const auto octet = ParseHex(text.substr(i + 1, 2));
        if (!octet || octet->empty()) return std::nullopt;
        Append(into, *octet);
        // Skips the two digits; the loop itself steps over the "=".
        i += 2;
    }
    return into;
}

struct encodedWord {
    std::string_view charset;
    Bytes octets;
};

// Removes "charset?B?text?=" from the start of the text. Removes nothing if it isn't there.
std::optional<encodedWord> takeWord(std::string_view& text) {
    // Works on a copy and assigns `text` only at the end, so that a failure removes nothing.
    auto rest = text;
    const auto charset = takeUntil(rest, "?");
    const auto encoding = takeUntil(rest, "?");
    const auto encoded = takeUntil(rest, "?");
    // The last takeUntil has eaten the "?" of the closing "?=", so only the "=" is left to check.
    if (!charset || !encoding || !encoded || !rest.starts_with('=')) return std::nullopt;

    encodedWord word{.charset = *charset};
    auto decoded = SameIgnoringCase(*encoding, "B")   ? DecodeBase64(*encoded)
                   : SameIgnoringCase(*encoding, "Q") ? decodeQ(*encoded)
                                                      : std::nullopt;
    if (!decoded) return std::nullopt;
    word.octets = std::move(*decoded);
    text = rest.substr(1);
    return word;
}

// False for an unknown character set.
bool appendWord(std::string& to, const encodedWord& word) {
    if (SameIgnoringCase(word.charset, "UTF-8")) {
        to += AsText(word.octets);
        return true;
    }
    const bool latin = SameIgnoringCase(word.charset, "ISO-8859-1");
    if (!latin && !SameIgnoringCase(word.charset, "US-ASCII")) return false;
    for (const char32_t octet : word.octets) {
        // Latin-1 octets equal their Unicode code points, so F6 becomes "ö". Octets from 0x80 up
        // don't exist in ASCII and become the replacement character.
        AppendUtf8(to, latin || octet < 0x80 ? octet : U'\uFFFD');
    }
    return true;
}

// In "=?utf-8?Q?a?= =?utf-8?Q?b?= c" the blank between the words goes and the one before "c"
// stays, which gives "ab c".
std::optional<std::string> decodeWords(std::string_view text) {
    std::string decoded;
    bool afterWord = false;
    while (const auto before = takeUntil(text, "=?")) {
        const auto word = takeWord(text);
        // Blanks between two encoded words aren't part of the text.
        if (!word || !afterWord || !Trim(*before).empty()) decoded += *before;
        // takeUntil has removed this start mark, but no word followed, so it is put back as text.
        if (!word) decoded += "=?";
        // One unknown character set gives up the whole subject, so the result is never half
        // decoded.
        if (word && !appendWord(decoded, *word)) return std::nullopt;
        afterWord = word.has_value();
    }
    return decoded.append(text);
}

}  // namespace

std::string subject(std::string_view header) {
    const auto written = fieldOf(header, "Subject");
    // Trims again, because an encoded word can itself begin or end with blanks.
    return std::string(Trim(decodeWords(written).value_or(written)));
}

}  // namespace tarnwel::reolink::mailin
