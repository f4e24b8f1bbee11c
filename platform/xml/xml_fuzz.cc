#include <cstdlib>

#include "base/text.h"
#include "platform/xml/xml.h"

namespace tarnwel {

// Any text is read or refused, and once escaped it is never more than an element's text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto text = AsText({data, size});
    if (const auto root = xml::Parse(text); root && !IsUtf8(root->Text)) abort();
    const auto wrapped = xml::Parse("<a>" + xml::Escape(text) + "</a>");
    if (!wrapped || !wrapped->Children.empty()) abort();
    return 0;
}

}  // namespace tarnwel
