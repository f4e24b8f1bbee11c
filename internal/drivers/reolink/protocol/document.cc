/*
 * Builds documents from nested strings and reads them in two ways: by element name at any depth,
 * through nextElement, or by exact path from the root, through xmlLeaf. Both scan tokens and
 * return views into the caller's document, which must outlive them. xmlGet and xmlSet share
 * xmlLeaf, so a path means the same to both.
 */
#include "internal/drivers/reolink/protocol/document.h"

#include <utility>

#include "base/text.h"
#include "platform/xml/xml.h"

namespace tarnwel::reolink::protocol {
namespace {

using Kind = xml::Token::Kind;

// Returns the next element of this name, including its tags.
std::optional<std::string_view> nextElement(std::string_view document, xml::Tokens& tokens,
                                            std::string_view name) {
    size_t begin = 0;
    // Counts open tags of every name, so an element inside another of the same name is part of the
    // outer match and isn't returned separately.
    size_t depth = 0;
    while (const auto token = tokens.Next()) {
        if (depth == 0) {
            // End tags outside a match are skipped, which keeps the depth from dropping below
            // zero.
            if (token->Name != name || token->What == Kind::EndTag) continue;
            begin = token->Begin;
        }
        if (token->What == Kind::StartTag) depth++;
        if (token->What == Kind::EndTag) depth--;
        // An empty-element tag leaves the depth at 0 and is returned at once.
        if (depth == 0) return document.substr(begin, token->End - begin);
    }
    return std::nullopt;
}

// Returns the text between a leaf's tags, as a view into the document.
std::optional<std::string_view> xmlLeaf(std::string_view document, std::string_view path) {
    // "VideoInput/bright" becomes body, VideoInput, bright. This is compared with the whole stack
    // of open elements, so a "bright" elsewhere doesn't match.
    auto wanted = Split(path, '/');
    wanted.insert(wanted.begin(), "body");
    std::vector<std::string_view> open;
    std::optional<size_t> begin;

    xml::Tokens tokens(document);
    while (const auto token = tokens.Next()) {
        if (token->What == Kind::EndTag) {
            if (begin) return document.substr(*begin, token->Begin - *begin);
            if (!open.empty()) open.pop_back();
        } else if (token->What == Kind::StartTag || token->What == Kind::EmptyTag) {
            // A tag inside the wanted element means it isn't a leaf. The search ends there and
            // doesn't try a later element with the same path.
            if (begin) break;
            open.push_back(token->Name);
            if (open == wanted) begin = token->End;
            if (token->What == Kind::StartTag) continue;
            // An empty-element tag has no text between two tags that xmlSet could replace.
            if (begin) break;
            open.pop_back();
        }
    }
    return std::nullopt;
}

}  // namespace

std::string body(std::string_view records) {
    return std::string(declaration) + group("body", records);
}

std::string record(std::string_view name, std::string_view fields) {
    return Format("<{} version=\"1.1\">\n{}</{}>\n", name, fields, name);
}

std::string group(std::string_view name, std::string_view fields) {
    // The fields are inserted as they are, because they are already XML. Plain text has to go
    // through field first, which escapes it.
    return Format("<{}>\n{}</{}>\n", name, fields, name);
}

std::string field(std::string_view name, std::string_view text) {
    return Format("<{}>{}</{}>\n", name, xml::Escape(text), name);
}

std::string field(std::string_view name, int64_t number) {
    return field(name, std::to_string(number));
}

std::vector<xml::Element> elementsNamed(std::string_view document, std::string_view name) {
    std::vector<xml::Element> elements;
    xml::Tokens tokens(document);
    while (const auto text = nextElement(document, tokens, name)) {
        // An element that can't be parsed is left out, and the search goes on behind it.
        if (auto element = xml::Parse(*text)) elements.push_back(*std::move(element));
    }
    return elements;
}

std::string xmlText(std::string_view document, std::string_view name) {
    xml::Tokens tokens(document);
    const auto text = nextElement(document, tokens, name);
    if (!text) return "";
    const auto element = xml::Parse(*text);
    return element ? std::string(Trim(element->Text)) : "";
}

std::optional<int64_t> wideNumber(std::string_view text) {
    // "+5" becomes "5", but "+-5" keeps its plus so that it isn't read as -5.
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    return ParseNumber(text);
}

std::optional<int32_t> number(std::string_view text) {
    const auto value = wideNumber(text);
    // 2147483648 is one too large and gives nothing, where a bare cast would change its value.
    if (!value || !std::in_range<int32_t>(*value)) return std::nullopt;
    return static_cast<int32_t>(*value);
}

Result<int64_t> numberOf(const xml::Element& element, std::string_view name) {
    const auto text = element.TextOf(name);
    // A caller that must tell a missing number from 0 has to look at the text itself, as batteryOf
    // does.
    if (text.empty()) return 0;
    if (const auto value = wideNumber(Trim(text))) return *value;
    return Errorf("{} is {}, not a number", name, QuoteStart(text, 40));
}

std::optional<std::string> xmlGet(std::string_view document, std::string_view path) {
    const auto leaf = xmlLeaf(document, path);
    if (!leaf) return std::nullopt;
    // The leaf is still escaped. Parsing it inside a made-up element decodes it.
    const auto element = xml::Parse(Format("<x>{}</x>", *leaf));
    if (!element) return std::nullopt;
    return std::string(Trim(element->Text));
}

Result<std::string> xmlSet(std::string_view document,
                           const std::map<std::string_view, std::string>& changes) {
    std::string patched(document);
    for (const auto& [path, text] : changes) {
        // Each path is looked up in the patched text, since earlier changes move what follows:
        // writing "100" over "5" shifts it by two octets.
        const auto leaf = xmlLeaf(patched, path);
        // One missing path fails the whole call, and the changes made so far are dropped with the
        // copy.
        if (!leaf) return Errorf("reolink: the camera's settings have no {}", path);
        patched.replace(leaf->data() - patched.data(), leaf->size(), xml::Escape(text));
    }
    return patched;
}

}  // namespace tarnwel::reolink::protocol
