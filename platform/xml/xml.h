#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"

namespace tarnwel::xml {

inline constexpr ErrorKind ErrMalformed{"xml: malformed document"};

// An element with all its content. Names are local: "s:Body" is "Body".
struct Element {
    std::string Name;
    std::vector<std::pair<std::string, std::string>> Attributes;
    std::string Text;  // the text directly in it, joined, with its blanks
    std::vector<Element> Children;

    std::string Attribute(std::string_view name) const;  // "" when it has none

    // A path names children and their children: "Body/Fault/detail".
    std::vector<const Element*> All(std::string_view path) const;
    const Element* Find(std::string_view path) const;  // the first; null when there is none
    std::string TextOf(std::string_view path) const;   // of the first match; "" when there is none
};

// Reads a document in UTF-8, at most 64 elements deep, and returns its root. Only the five standard
// entities and numbered characters are replaced. A document type is skipped, with everything that
// it defines or names.
Result<Element> Parse(std::string_view document);

// Escapes a text for an element or for an attribute's quotes.
std::string Escape(std::string_view text);

// A piece of a document, from the octet at Begin to the one before End.
struct Token {
    enum class Kind : uint8_t {
        StartTag,
        EndTag,
        EmptyTag,  // <a/>
        Text,      // also a CDATA section
        Other,     // comments, processing instructions, the document type
    };

    Kind What = Kind::Other;
    std::string_view Name;  // of tags; local
    size_t Begin = 0;
    size_t End = 0;
};

// Finds the positions of a document's pieces, so that a caller can change one place and leave all
// other octets alone. It replaces no entities and doesn't check that tags match.
class Tokens {
public:
    explicit Tokens(std::string_view document) : document(document) {}  // which must outlive it

    // The next token. Nothing at the end, or from a malformed piece on.
    std::optional<Token> Next();

private:
    std::string_view document;
    size_t position = 0;
};

}  // namespace tarnwel::xml
