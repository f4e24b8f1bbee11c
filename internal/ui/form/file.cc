/*
 * Reads, checks, writes and removes one JSON settings file, and swaps its secrets for markers
 * while its text is edited. ReadRedacted passes the stored text through Redact; Save reads the
 * file again and lets Unredact put the secrets back before it checks and writes the text. Both
 * directions find the values with valuesOf, so a marker's number means the same secret as long as
 * the file hasn't changed in between.
 */
#include "internal/ui/form/file.h"

#include <map>
#include <optional>

#include "base/text.h"
#include "platform/files/files.h"
#include "platform/json/value.h"

namespace tarnwel::form {
namespace {

constexpr auto none = std::string_view::npos;

// Removes white space and then `c` from the front.
bool take(std::string_view& text, char c) {
    const auto at = text.find_first_not_of(" \t\n\f\r");
    if (at == none || text[at] != c) return false;
    text.remove_prefix(at + 1);
    return true;
}

// The text between the quotes of `: "…"`. A string that is never closed reaches to the end, so a
// file that was cut short never shows half of a secret.
std::optional<std::string_view> stringAfterColon(std::string_view text) {
    if (!take(text, ':') || !take(text, '"')) return std::nullopt;
    // An escape counts as two characters, so an escaped quote doesn't end the string. A backslash
    // at the very end takes `end` one past the text, which substr cuts back.
    size_t end = 0;
    while (end < text.size() && text[end] != '"') end += text[end] == '\\' ? 2 : 1;
    return text.substr(0, end);
}

// The strings of the members with this name, as parts of `text`.
std::vector<std::string_view> valuesOf(std::string_view text, const std::string& name) {
    // The quotes keep "monkey" from matching "key". A string that is a value and not a name has no
    // colon behind it and is passed over.
    const auto quoted = '"' + name + '"';
    std::vector<std::string_view> values;
    for (size_t at = text.find(quoted); at != none; at = text.find(quoted, at)) {
        at += quoted.size();
        if (const auto value = stringAfterColon(text.substr(at))) {
            values.push_back(*value);
            // Continues behind the closing quote, so that a value isn't searched for names. After
            // an unclosed string that is past the end of the text, where find gives npos.
            at = static_cast<size_t>(value->data() - text.data()) + value->size() + 1;
        }
    }
    return values;
}

// `text` with each of its `values` replaced by `replacement(index)`.
std::string replace(std::string_view text, const std::vector<std::string_view>& values,
                    const auto& replacement) {
    std::string result;
    // The values must be parts of this very text and in its order, since the gaps between them are
    // copied by pointer.
    const char* copied = text.data();
    for (size_t i = 0; i < values.size(); i++) {
        result.append(copied, values[i].data());
        result += replacement(i);
        copied = values[i].data() + values[i].size();
    }
    return result.append(copied, text.data() + text.size());
}

std::string marker(size_t index, size_t count) {
    return count == 1 ? std::string(Marker) : Format("{} #{}", Marker, index + 1);
}

// Browsers send a text area's lines with CR LF.
std::string withLineFeeds(std::string_view text) {
    std::string result;
    for (size_t i = 0; i < text.size(); i++) {
        if (!text.substr(i).starts_with("\r\n")) result += text[i];
    }
    return result;
}

}  // namespace

std::string Redact(std::string_view content, const std::vector<std::string>& names) {
    std::string text(content);
    for (const auto& name : names) {
        const auto values = valuesOf(text, name);
        text = replace(text, values,
                       [&](size_t i) { return values[i].empty() ? "" : marker(i, values.size()); });
    }
    return text;
}

Result<std::string> Unredact(std::string_view edited, std::string_view stored,
                             const std::vector<std::string>& names) {
    std::string text(edited);
    for (const auto& name : names) {
        const auto secrets = valuesOf(stored, name);
        std::map<std::string, std::string_view, std::less<>> byMarker;
        // The count comes from the stored file, not from the edited text: with two secrets saved,
        // "#2" means the second wherever it now stands, and a marker without a number matches
        // neither.
        for (size_t i = 0; i < secrets.size(); i++)
            byMarker[marker(i, secrets.size())] = secrets[i];

        const auto values = valuesOf(text, name);
        text = replace(text, values, [&](size_t i) {
            const auto secret = byMarker.find(values[i]);
            return secret == byMarker.end() ? values[i] : secret->second;
        });
    }
    // Without secret names the marker is ordinary text and may be saved.
    if (!names.empty() && text.find(Marker) != none) {
        return Error(Quote(Marker) + " stands where no secret is saved; type the secret there");
    }
    return text;
}

// Keeps a reference to the description, which must outlive the File.
File::File(const cards::ConfigFile& description, std::string_view folder)
    : description(description), path(files::Join(folder, description.Name)) {}

bool File::Exists() const { return files::Exists(path); }

Result<std::string> File::ReadRaw() const {
    const auto content = files::Read(path);
    if (content) return std::string(content->begin(), content->end());
    if (Is(content.error(), system::ErrNotFound)) return std::string();
    return content.error();
}

Result<std::string> File::ReadRedacted() const {
    TRY(const auto content, ReadRaw());
    return Redact(content, description.Secrets);
}

Result<void> File::Save(std::string_view text) const {
    if (text.size() > MaxFileSize) return ErrTooBig;
    TRY(const auto stored, ReadRaw());
    TRY(const auto whole, Unredact(text, stored, description.Secrets));
    const auto content = withLineFeeds(Trim(whole));
    // The checks see the text with its secrets in place, and nothing is written until they have
    // passed.
    if (!json::Parse(content)) return Error("not valid JSON");
    if (description.Check) TRY(description.Check(content));
    TRY(files::MakeFolders(std::string(files::ParentOf(path))));
    return files::Write(path, AsBytes(content + '\n'), files::Rights::Private);
}

Result<void> File::Remove() const {
    auto removed = files::Remove(path);
    if (!removed && Is(removed.error(), system::ErrNotFound)) return {};
    return removed;
}

}  // namespace tarnwel::form
