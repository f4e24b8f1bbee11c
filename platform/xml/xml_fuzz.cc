#include <cstdlib>

#include "base/text.h"
#include "platform/xml/xml.h"

namespace tarnwel {

// Any text is read or refused. Once escaped, it is only the text of an element.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto text = AsText({data, size});
    if (const auto root = xml::Parse(text); root && !IsUtf8(root->Text)) abort();
    const auto wrapped = xml::Parse("<a>" + xml::Escape(text) + "</a>");
    if (!wrapped || !wrapped->Children.empty()) abort();

    size_t end = 0;  // each token begins where the one before ended
    for (xml::Tokens tokens(text); const auto token = tokens.Next(); end = token->End) {
        if (token->Begin != end || token->End <= end || token->End > size) abort();
    }
    return 0;
}

}  // namespace tarnwel
