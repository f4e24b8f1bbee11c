/*
 * Reads and writes url-encoded forms and splits multipart uploads into parts. Both parsers work
 * through a string_view with takeUntil, which moves the start of the view forward. Form decodes
 * into strings of its own, while a part's Content still points into the request's body, so the
 * request must outlive the parts. Broken escapes in a form are kept as text, but one malformed
 * part refuses the whole upload.
 */
#include "platform/http/form.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "platform/http/headers.h"

namespace tarnwel::http {
namespace {

constexpr size_t maxParts = 100;
constexpr size_t maxPartHeadSize = 8 << 10;
constexpr size_t maxBoundarySize = 70;  // RFC 2046, 5.1.1

// The text before `separator`, or all of it. `text` then begins after the separator.
std::string_view takeUntil(std::string_view& text, std::string_view separator) {
    // Without a separator, find gives npos and substr takes everything. The min below then keeps
    // remove_prefix within the text, which ends up empty.
    const auto taken = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(taken.size() + separator.size(), text.size()));
    return taken;
}

bool skip(std::string_view& text, std::string_view prefix) {
    if (!text.starts_with(prefix)) return false;
    text.remove_prefix(prefix.size());
    return true;
}

std::string encode(std::string_view text) {
    // Spaces are left alone here so that they can become '+'. A '+' in the text is already escaped
    // by then.
    auto encoded = PercentEncode(text, " ");
    std::replace(encoded.begin(), encoded.end(), ' ', '+');
    return encoded;
}

bool hasType(std::string_view header, std::string_view type) {
    return SameIgnoringCase(Trim(takeUntil(header, ";")), type);
}

// Parses header lines, an empty line and the content.
Result<FormPart> parsePart(std::string_view text) {
    FormPart part;
    // The header lines and the empty line must fit into 8192 octets. Otherwise the loop runs out
    // of line ends and the part is malformed.
    for (auto head = text.substr(0, maxPartHeadSize); head.find("\r\n") != head.npos;) {
        auto line = takeUntil(head, "\r\n");
        if (line.empty()) {
            // `head` covers just the start of the part, so the content is cut from `text` at the
            // offset that `head` has reached.
            part.Content = text.substr(static_cast<size_t>(head.data() - text.data()));
            return part;
        }
        if (!SameIgnoringCase(takeUntil(line, ":"), "Content-Disposition")) continue;
        takeUntil(line, ";");
        part.Name = Parameter(line, "name");
        part.FileName = Parameter(line, "filename");
    }
    return ErrMalformed;
}

}  // namespace

Result<Form> Form::Parse(std::string_view text) {
    Form form;
    while (!text.empty()) {
        auto field = takeUntil(text, "&");
        // "a&&b" has two fields, and the gap doesn't count towards MaxFields.
        if (field.empty()) continue;
        if (form.fields.size() == MaxFields) return Error("http: too many fields", ErrBodyTooLong);
        // Splitting comes before unescaping, so an escaped '&' or '=' stays inside its name or
        // value. A field without '=' gets an empty value.
        const auto name = takeUntil(field, "=");
        form.Add(Unescape(name, true), Unescape(field, true));
    }
    return form;
}

std::string Form::Encode() const {
    return JoinTexts(fields, "&", [](const Field& field) {
        return encode(field.Name) + "=" + encode(field.Value);
    });
}

std::string Form::Get(std::string_view name) const {
    const auto found = std::ranges::find(fields, name, &Field::Name);
    return found == fields.end() ? "" : found->Value;
}

std::string Form::Last(std::string_view name) const {
    const auto found = std::ranges::find(fields.rbegin(), fields.rend(), name, &Field::Name);
    return found == fields.rend() ? "" : found->Value;
}

std::vector<std::string> Form::All(std::string_view name) const {
    std::vector<std::string> values;
    for (const auto& field : fields) {
        if (field.Name == name) values.push_back(field.Value);
    }
    return values;
}

bool Form::Has(std::string_view name) const {
    return std::ranges::find(fields, name, &Field::Name) != fields.end();
}

void Form::Add(std::string name, std::string value) {
    fields.push_back({std::move(name), std::move(value)});
}

Result<Form> PostedForm(const Request& request) {
    if (!hasType(request.Headers.Get("Content-Type"), FormContentType)) return Form();
    return Form::Parse(request.Body);
}

std::string WithQuery(std::string_view address, const Form& query) {
    if (query.empty()) return std::string(address);
    return Format("{}{}{}", address, address.find('?') == address.npos ? '?' : '&', query.Encode());
}

//     --BOUNDARY CRLF  part  CRLF --BOUNDARY CRLF  part  CRLF --BOUNDARY --
Result<std::vector<FormPart>> PostedParts(const Request& request) {
    const auto type = request.Headers.Get("Content-Type");
    std::string_view parameters = type;
    takeUntil(parameters, ";");
    const auto boundary = Parameter(parameters, "boundary");
    if (!hasType(type, "multipart/form-data") || boundary.empty() ||
        boundary.size() > maxBoundarySize) {
        return ErrMalformed;
    }
    const auto delimiter = Format("\r\n--{}", boundary);
    std::string_view rest = request.Body;
    // The first boundary may open the body, so it is tried without its CRLF.
    if (!skip(rest, delimiter.substr(2))) takeUntil(rest, delimiter);  // skips a preamble
    std::vector<FormPart> parts;
    // Here `rest` starts right after a boundary: "--" ends the upload, and what follows it is
    // ignored.
    while (!skip(rest, "--")) {
        // If a part has no closing delimiter, takeUntil empties `rest` and the next round fails
        // here. That is how a body cut short is noticed.
        if (!skip(rest, "\r\n") || parts.size() == maxParts) return ErrMalformed;
        TRY(auto part, parsePart(takeUntil(rest, delimiter)));
        parts.push_back(std::move(part));
    }
    return parts;
}

}  // namespace tarnwel::http
