/*
 * Checks reading, lookup and escaping from end to end, including the exact words of the errors.
 */
#include "platform/xml/xml.h"

#include <gtest/gtest.h>

namespace tarnwel::xml {
namespace {

TEST(Xml, FindsByLocalNamesAndReadsADocumentWithinOne) {
    // Escaped twice: here for the attribute, below as the text of State. The first Parse undoes
    // the outer layer and the second the inner one.
    const auto inner = "<Room Name=\"" + Escape("A & \"B\"\n<1>") + "\"/>";
    const auto root =
        Parse("<?xml version='1.0'?><s:Envelope xmlns:s='urn:s'><s:Body><State>" + Escape(inner) +
              "</State></s:Body><s:Body><State/></s:Body></s:Envelope>");
    ASSERT_TRUE(root);
    EXPECT_EQ(root->Name, "Envelope");
    EXPECT_EQ(root->All("Body/State").size(), 2U);
    // A path starts at the children, and State is a grandchild.
    EXPECT_EQ(root->Find("State"), nullptr);
    EXPECT_EQ(Parse(root->TextOf("Body/State"))->Attribute("Name"), "A & \"B\"\n<1>");
}

TEST(Xml, Text) {
    std::string deep;
    // The 20,000 levels take 40,000 tags, which is within the limit of 100,000, so the depth
    // fails; three copies make 120,000 and fail by their count.
    for (int i = 0; i < 40'000; i++) deep += i < 20'000 ? "<a>" : "</a>";
    const struct {
        std::string document;
        const char* want;
    } cases[] = {
        {"<a> x<!-- no --><b>no</b><![CDATA[<y>]]>&#xe4; </a>", " x<y>ä "},
        {"<a>\xff</a>", "\uFFFD"},
        {"<!DOCTYPE a [<!ENTITY e SYSTEM 'file:///etc/passwd'><!ENTITY f 'x'>]><a>&e;&f;</a>",
         "&e;&f;"},
        {"<a><b></a>", "xml: start-end tags mismatch"},
        {"", "xml: no document element found"},
        {deep, "xml: nested too deeply"},
        {deep + deep + deep, "xml: too many elements"},
    };
    for (const auto& c : cases) {
        const auto root = Parse(c.document);
        EXPECT_EQ(root ? root->Text : root.error().Text(), c.want);
    }
}

}  // namespace
}  // namespace tarnwel::xml
