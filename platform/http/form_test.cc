/*
 * Tests form and upload parsing through whole requests made by `post`. The form tests look at
 * single fields and at the text encoded again. The multipart test turns all parts into one string
 * with partsOf, so that one comparison covers names, file names and content.
 */
#include "platform/http/form.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace tarnwel::http {
namespace {

Request post(std::string type, std::string body) {
    return {
        .Method = "POST", .Headers = {{"Content-Type", std::move(type)}}, .Body = std::move(body)};
}

TEST(Form, KeepsTheOrderOfRepeatedFields) {
    // The value of "name" starts after the first '=', so its last '=' belongs to it. The broken
    // escapes in "odd" stay as they are, and their '%' becomes "%25" when encoded again.
    const auto form = PostedForm(post("Application/X-WWW-Form-Urlencoded; charset=UTF-8",
                                      "on=0&&name=J%C3%BCrgen+M%26=&bare&on=1&odd=%zz%4"));
    ASSERT_TRUE(form);
    EXPECT_EQ(form->Get("on") + form->Last("on"), "01");
    EXPECT_EQ(form->Get("name"), "Jürgen M&=");
    EXPECT_TRUE(form->Has("bare"));
    EXPECT_FALSE(form->Has(""));
    EXPECT_EQ(WithQuery("/a?b", *form),
              "/a?b&on=0&name=J%C3%BCrgen+M%26%3D&bare=&on=1&odd=%25zz%254");
}

TEST(Form, RefusesOtherTypesAndTooManyFields) {
    EXPECT_TRUE(PostedForm(post("text/plain", "a=1"))->empty());
    std::string flood;
    // Exactly MaxFields fields; the "a" added below is one too many.
    for (size_t i = 0; i < Form::MaxFields; i++) flood += "a&";
    EXPECT_TRUE(Form::Parse(flood));
    EXPECT_FALSE(Form::Parse(flood + "a"));
}

std::string partsOf(std::string type, std::string body) {
    // Needs a name of its own, as each part's Content points into its body.
    const auto request = post(std::move(type), std::move(body));
    const auto parts = PostedParts(request);
    if (!parts) return "refused";
    std::string text;
    for (const auto& part : *parts)
        text += Format("[{}|{}|{}]", part.Name, part.FileName, part.Content);
    return text;
}

TEST(Multipart, ReadsAnUploadOnlyWhenItIsWhole) {
    const std::string type = "multipart/form-data; boundary=X";
    // The file name holds a separator and a fake "name=". The content holds "--X" without a CRLF
    // before it, which is no delimiter, and its own last CRLF must be kept.
    const std::string upload =
        "--X\r\nContent-Disposition: form-data; filename=\"a; name=b.json\"; name=\"file\"\r\n"
        "Content-Type: application/json\r\n\r\n{--X\r\n\r\n}\r\n"
        "\r\n--X\r\ncontent-disposition: form-data; name=password\r\n\r\n"
        "\r\n--X--";
    const std::string want = "[file|a; name=b.json|{--X\r\n\r\n}\r\n][password||]";
    EXPECT_EQ(partsOf(type, upload), want);
    EXPECT_EQ(partsOf("multipart/form-data; a=b; Boundary=\"X\"", "hello\r\n" + upload + "\r\nbye"),
              want);
    // Even the upload without its very last '-' must be refused.
    for (size_t size = 0; size < upload.size(); size++) {
        EXPECT_EQ(partsOf(type, upload.substr(0, size)), "refused") << size;
    }
    EXPECT_EQ(partsOf("multipart/form-data", upload), "refused");
    EXPECT_EQ(partsOf("text/plain; boundary=X", upload), "refused");

    std::string flood;
    // Each round adds a part with no headers and no content, which is valid, so only the limit of
    // 100 refuses this.
    for (int i = 0; i < 101; i++) flood += "--X\r\n\r\n\r\n";
    EXPECT_EQ(partsOf(type, flood + "--X--"), "refused");
}

}  // namespace
}  // namespace tarnwel::http
