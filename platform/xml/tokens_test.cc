/*
 * Runs the tokenizer over whole documents and writes each token as its kind, name and octets, so
 * that one string compares the cut positions as well as the order. The cases with an empty result
 * are malformed in their first piece.
 */
#include <gtest/gtest.h>

#include "base/text.h"
#include "platform/xml/xml.h"

namespace tarnwel::xml {
namespace {

TEST(Tokens, CutsADocument) {
    const struct {
        std::string_view document;
        const char* want;
    } cases[] = {
        {"<?xml ?>\n<s:a\tb='1'>x&amp;<c /></s:a >",
         "other(<?xml ?>) text(\n) start a(<s:a\tb='1'>) text(x&amp;) empty c(<c />) end a(</s:a "
         ">) "},
        {R"(<a b="/>'" c='>'>)", R"(start a(<a b="/>'" c='>'>) )"},
        {"<!-- <a> ' --><![CDATA[</a>]]>", "other(<!-- <a> ' -->) text(<![CDATA[</a>]]>) "},
        {"<!DOCTYPE a [<!ENTITY b '>'>]></z>",
         "other(<!DOCTYPE a [<!ENTITY b '>'>]>) end z(</z>) "},
        {"x<a", "text(x) "},
        {"<a <b>", ""},
        {"<a b='><c>", ""},
        {"< a>", ""},
        {"<!--><a>", ""},
    };
    // In the order of Token::Kind, whose value is the index. Text and other tokens have no name,
    // so no blank follows these two.
    constexpr const char* kinds[] = {"start ", "end ", "empty ", "text", "other"};
    for (const auto& c : cases) {
        std::string got;
        Tokens tokens(c.document);
        while (const auto token = tokens.Next()) {
            got += Format("{}{}({}) ", kinds[static_cast<int>(token->What)], token->Name,
                          c.document.substr(token->Begin, token->End - token->Begin));
        }
        EXPECT_EQ(got, c.want);
    }
}

}  // namespace
}  // namespace tarnwel::xml
