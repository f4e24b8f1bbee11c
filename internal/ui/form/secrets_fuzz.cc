#include <cstdint>
#include <cstdlib>

#include "internal/ui/form/file.h"

namespace form = tarnwel::form;

// A file that is edited on the page without a change stays the same, whatever is in it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string stored(data, data + size);
    const std::vector<std::string> names{"k"};
    const auto back = form::Unredact(form::Redact(stored, names), stored, names);
    if (back ? *back != stored : stored.find(form::Marker) == std::string::npos) std::abort();
    return 0;
}
