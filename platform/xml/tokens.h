#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace tarnwel::xml {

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
    std::string_view Name;  // of tags; local, as in xml.h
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
