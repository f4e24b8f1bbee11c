/*
 * Turns a document into a tree of elements that owns its strings, searches that tree, escapes
 * text, and cuts a document into tokens. Parse counts tags, lets pugixml build a temporary tree
 * and copies it with convert, which drops the prefixes. Tokens works without pugixml: Next passes
 * the rest of the document to firstOf and moves on by the length it finds.
 */
#include "platform/xml/xml.h"

#include <algorithm>
#include <pugixml.hpp>

#include "base/text.h"

namespace tarnwel::xml {
namespace {

// The root is at depth 1, so 64 levels pass and the 65th fails. This also bounds the recursion of
// convert.
constexpr int maxDepth = 64;
constexpr size_t maxTags = 100'000;  // each takes thirty times the memory of the text "<a/>"

std::string localName(std::string_view name) {
    // Without a colon find gives npos, and npos + 1 wraps to 0, which keeps the whole name.
    return std::string(name.substr(name.find(':') + 1));
}

Result<Element> convert(const pugi::xml_node& node, int depth) {
    if (depth > maxDepth) return Error("xml: nested too deeply", ErrMalformed);
    Element element{.Name = localName(node.name())};
    for (const auto& attribute : node.attributes()) {
        // Without its prefix "xmlns:s" would look like an attribute "s".
        if (std::string_view(attribute.name()).starts_with("xmlns:")) continue;
        element.Attributes.emplace_back(localName(attribute.name()), ToUtf8(attribute.value()));
    }
    for (const auto& child : node.children()) {
        if (child.type() == pugi::node_element) {
            TRY(auto converted, convert(child, depth + 1));
            element.Children.push_back(std::move(converted));
        } else {
            element.Text += ToUtf8(child.value());
        }
    }
    return element;
}

}  // namespace

std::string Element::Attribute(std::string_view name) const {
    // The first one wins when two prefixes share a local name, as in a:id and b:id.
    for (const auto& [own, value] : Attributes) {
        if (own == name) return value;
    }
    return "";
}

std::vector<const Element*> Element::All(std::string_view path) const {
    std::vector<const Element*> found = {this};
    for (const auto name : Split(path, '/')) {
        // Each name replaces the list with the matching children, in document order; the exchange
        // empties it before the next level is filled. The pointers lead into this element's tree
        // and last only while that is unchanged.
        for (const auto* parent : std::exchange(found, {})) {
            for (const auto& child : parent->Children) {
                if (child.Name == name) found.push_back(&child);
            }
        }
    }
    return found;
}

const Element* Element::Find(std::string_view path) const {
    const auto all = All(path);
    return all.empty() ? nullptr : all.front();
}

std::string Element::TextOf(std::string_view path) const {
    const auto* found = Find(path);
    return found != nullptr ? found->Text : "";
}

Result<Element> Parse(std::string_view document) {
    // End tags, comments and CDATA sections count too, so this may overestimate the elements. It
    // comes first because building pugixml's tree would already take the memory.
    if (static_cast<size_t>(std::ranges::count(document, '<')) > maxTags) {
        return Error("xml: too many elements", ErrMalformed);
    }
    pugi::xml_document tree;
    // parse_ws_pcdata keeps text that is only blanks, which pugixml drops by default.
    const auto parsed =
        tree.load_buffer(document.data(), document.size(),
                         pugi::parse_default | pugi::parse_ws_pcdata, pugi::encoding_utf8);
    if (!parsed) return Error("xml: " + LowerCase(parsed.description()), ErrMalformed);
    return convert(tree.document_element(), 1);
}

std::string Escape(std::string_view text) {
    std::string escaped;
    for (const char c : ToUtf8(text)) {
        switch (c) {
            case '&': escaped += "&amp;"; break;
            case '<': escaped += "&lt;"; break;
            case '>': escaped += "&gt;"; break;
            case '"': escaped += "&#34;"; break;
            case '\'': escaped += "&#39;"; break;
            // A parser turns a plain tab or line break in an attribute into a blank, but keeps a
            // numbered one.
            case '\t': escaped += "&#x9;"; break;
            case '\n': escaped += "&#xA;"; break;
            case '\r': escaped += "&#xD;"; break;
            default:  // other control characters are not allowed in XML
                // The cast matters where char is signed: octets from 0x80 on would be negative
                // there and be replaced as well.
                escaped += static_cast<uint8_t>(c) < ' ' ? "\uFFFD" : std::string(1, c);
        }
    }
    return escaped;
}

namespace {

using Kind = Token::Kind;
constexpr auto npos = std::string_view::npos;

// Pieces that end at a fixed mark, whatever comes before it.
constexpr struct {
    std::string_view open;
    std::string_view close;
    Kind kind;
} sections[] = {
    {"<!--", "-->", Kind::Other},
    {"<![CDATA[", "]]>", Kind::Text},
    {"<?", "?>", Kind::Other},
};

// The length up to the ">" that matches the first "<", without those in quotes; 0 if there is none.
// Only a document type has others inside it.
size_t markupLength(std::string_view text, bool nests) {
    size_t depth = 1;
    for (size_t at = 1; (at = text.find_first_of("<>\"'", at)) != npos; at++) {
        if (text[at] == '>') {
            if (--depth == 0) return at + 1;
        } else if (text[at] == '<') {
            // A tag with another "<" before its end is malformed, as in "<a <b>".
            if (!nests) break;
            depth++;
        } else if (at = text.find(text[at], at + 1); at == npos) {
            break;
        }
    }
    return 0;
}

// The first token of a text that isn't empty.
std::optional<Token> firstOf(std::string_view text) {
    if (text.front() != '<') {
        return Token{.What = Kind::Text, .End = std::min(text.find('<'), text.size())};
    }
    // These come first, since "<!--" also starts with "<!". The search begins after the opening
    // mark, so "<!-->" doesn't close itself.
    for (const auto& [open, close, kind] : sections) {
        if (!text.starts_with(open)) continue;
        const auto at = text.find(close, open.size());
        if (at == npos) return std::nullopt;
        return Token{.What = kind, .End = at + close.size()};
    }
    const bool declares = text.starts_with("<!");
    const auto markup = text.substr(0, markupLength(text, declares));
    if (markup.empty()) return std::nullopt;
    if (declares) return Token{.What = Kind::Other, .End = markup.size()};

    const bool ends = markup.starts_with("</");
    auto name = markup.substr(ends ? 2 : 1);
    name = name.substr(0, name.find_first_of(" \t\r\n/>"));
    if (name.empty()) return std::nullopt;
    const auto opening = markup.ends_with("/>") ? Kind::EmptyTag : Kind::StartTag;
    return Token{.What = ends ? Kind::EndTag : opening,
                 .Name = name.substr(name.find(':') + 1),
                 .End = markup.size()};
}

}  // namespace

std::optional<Token> Tokens::Next() {
    if (position == document.size()) return std::nullopt;
    auto token = firstOf(document.substr(position));
    // The position stays where it is, so later calls return nothing too.
    if (!token) return std::nullopt;
    token->Begin = position;
    token->End += position;
    position = token->End;
    return token;
}

}  // namespace tarnwel::xml
