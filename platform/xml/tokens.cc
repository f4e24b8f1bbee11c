#include "platform/xml/tokens.h"

#include <algorithm>

namespace tarnwel::xml {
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
    if (!token) return std::nullopt;
    token->Begin = position;
    token->End += position;
    position = token->End;
    return token;
}

}  // namespace tarnwel::xml
